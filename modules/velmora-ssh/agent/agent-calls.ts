import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import { failureWords } from '#contract/failure.ts';
import type { AgentCalls, AgentChannel, LiveAgentSession } from '#contract/ssh/agent.ts';
import type { AIConversation } from '#contract/ssh/agent-conversation.ts';
import type { EventChannels } from '#modules/velmora-ssh/event-channels.ts';
import type { Sessions } from '#modules/velmora-ssh/session.ts';
import { type AgentSession, createAgentSession, type FindWishes } from './agent-session.ts';
import type { FindLogin } from './hosts/connect-host.ts';
import { type Network, openNetwork } from './web/fetch-page.ts';

export interface AgentFamily extends AgentCalls {
  /** Null once the session is closed. */
  findConversation(aiSessionId: string): AIConversation | null;
  endAgents(): void;
}

export function createAgentCalls(
  sessions: Sessions,
  events: EventChannels<AgentChannel>,
  findLogin: FindLogin,
  network: Network = openNetwork,
  tellAsking: (agents: LiveAgentSession[]) => void = () => {},
  findWishes: FindWishes = async () => null,
): AgentFamily {
  const agents = new Map<string, AgentSession>();
  const find = (id: string): AgentSession => {
    const agent = agents.get(id);
    if (!agent) throw new Error(`The assistant's ${failureWords.notConnected}`);
    return agent;
  };

  const list = () => [...agents.values()].map((agent) => agent.describe());
  let asking: LiveAgentSession[] = [];
  const lookWhoAsks = () => {
    const now = list().filter(({ asks }) => asks);
    if (isDeepStrictEqual(now, asking)) return;
    asking = now;
    tellAsking(now);
  };

  return {
    async startAI(request) {
      const aiSessionId = randomUUID();
      const agent = createAgentSession(aiSessionId, request, {
        sessions,
        findLogin,
        findWishes,
        network,
        onMoved: lookWhoAsks,
        emit(event, number) {
          events.emit('onAIEvent', { aiSessionId, number, event });
          if (event.type === 'tool_execution' || event.type === 'idle') lookWhoAsks();
        },
      });
      agents.set(aiSessionId, agent);
      return aiSessionId;
    },
    async sendAI(aiSessionId, command) {
      await find(aiSessionId).send(command);
    },
    async closeAI(aiSessionId) {
      agents.get(aiSessionId)?.close();
      agents.delete(aiSessionId);
      lookWhoAsks();
    },
    async listAI() {
      return list();
    },
    async takeOverAI(aiSessionId) {
      return find(aiSessionId).state();
    },
    findConversation: (aiSessionId) => agents.get(aiSessionId)?.state().conversation ?? null,
    endAgents() {
      for (const agent of agents.values()) agent.close();
      agents.clear();
      lookWhoAsks();
    },
  };
}
