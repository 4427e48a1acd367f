/*
 * Shows the user a list of tasks that the model sends. The checked list becomes the arguments of
 * the step, and these are what is shown; running it only confirms. Nothing is kept between calls,
 * hence the whole list each time.
 */
import type { AgentTask } from '#contract/ssh/agent-tools.ts';
import { type Tool, ToolFailure } from './tool.ts';

const statuses = ['pending', 'in_progress', 'completed'];
const outcomes = ['succeeded', 'failed', 'skipped'];

export const updateTasks: Tool = {
  name: 'update_tasks',
  description:
    'Shows the user the list of steps of a longer piece of work. Give the whole list each time. Not for work of one or two steps.',
  parameters: {
    type: 'object',
    properties: {
      tasks: {
        type: 'array',
        items: {
          type: 'object',
          properties: {
            content: { type: 'string' },
            status: { type: 'string', enum: statuses },
            outcome: { type: 'string', enum: outcomes, description: 'Of a completed step.' },
          },
          required: ['content', 'status'],
        },
      },
    },
    required: ['tasks'],
  },
  prepare(input) {
    const list = input.value('tasks');
    if (!Array.isArray(list)) throw new ToolFailure('The argument "tasks" is missing.');
    // Tasks behind the first hundred are dropped unread. Among those read, a single bad one
    // refuses the whole call.
    const tasks = list.slice(0, 100).map(readTask);
    return { arguments: { tasks }, risk: null, run: () => ({ output: 'Shown.' }) };
  },
};

function readTask(value: unknown): AgentTask {
  // Null can't be destructured. As an empty object it reaches the check below and gives a failure
  // that the model can act on.
  const { content, status, outcome } = (value ?? {}) as Record<string, unknown>;
  if (typeof content !== 'string' || !statuses.includes(String(status))) {
    throw new ToolFailure(`Each task needs its content and a status: ${statuses.join(', ')}.`);
  }
  // An outcome counts only for a completed task. With "pending" and "failed", the task stays and
  // the outcome is left out.
  const isKnown = status === 'completed' && outcomes.includes(String(outcome));
  return { content: content.slice(0, 500), status, ...(isKnown && { outcome }) } as AgentTask;
}
