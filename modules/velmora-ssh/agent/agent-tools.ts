/*
 * Puts together the tools that a session offers the model, as a map from name to tool. The access
 * decides which tools for hosts are in it, while fetching web pages and keeping the task list need
 * no host and are there in each case. The map keeps the order of the list, and the session
 * describes the tools to the model in that order.
 */
import type { AgentSettings, AIGlobalHost } from '#contract/ssh/agent.ts';
import { fileEdit } from './tools/file-edit.ts';
import { createFileRead } from './tools/file-read.ts';
import { fileWrite } from './tools/file-write.ts';
import { onHost } from './tools/on-host.ts';
import { createSearchHosts } from './tools/search-hosts.ts';
import { createShellIO } from './tools/shell-io.ts';
import { createTerminalExecute } from './tools/terminal-execute.ts';
import { createTerminalWait } from './tools/terminal-wait.ts';
import type { Tool } from './tools/tool.ts';
import { updateTasks } from './tools/update-tasks.ts';
import { createWebFetch } from './tools/web-fetch.ts';
import type { Network } from './web/fetch-page.ts';

export interface ToolScope {
  settings: AgentSettings;
  /** Null beside a terminal. */
  globalHosts: ReadonlyMap<string, AIGlobalHost> | null;
  access: 'all' | 'shell' | 'none';
  network: Network;
  ended: AbortSignal;
}

/** What the model can do in this session, beside asking the user. */
export function createTools({ settings, globalHosts, access, network, ended }: ToolScope): Map<string, Tool> {
  const { commandTimeoutSecs } = settings;
  // These are wrapped by onHost, which is told whether the chat is a global one. The tools added
  // further down go into the map as they are.
  const onHosts = [
    ...(access === 'all'
      ? [createTerminalExecute(commandTimeoutSecs), createFileRead(commandTimeoutSecs), fileWrite, fileEdit]
      : []),
    ...(access !== 'none' ? [createShellIO(ended)] : []),
  ];
  const tools = [
    ...onHosts.map((tool) => onHost(tool, globalHosts !== null)),
    ...(access === 'all' ? [createTerminalWait(commandTimeoutSecs)] : []),
    ...(globalHosts ? [createSearchHosts(globalHosts)] : []),
    createWebFetch(network),
    updateTasks,
  ];
  return new Map(tools.map((tool) => [tool.name, tool]));
}
