import type { AISettings } from '#ai/settings/ai-settings.ts';
import type { Unlisten } from '#contract/listen.ts';
import type { AgentCommand, AgentSessionState, LiveAgentSession } from '#contract/ssh/agent.ts';
import type { AgentEvent } from '#contract/ssh/agent-events.ts';
import type { VelmoraSSHModule } from '#contract/velmora-ssh.ts';
import { getVelmoraNativeModule } from '#session/engine-client/engine.ts';
import { closeAgent, holdAgentBack, sendToAgent, startAgent } from './agent-calls.host.ts';
import type { EarlierWords, NewAgent } from './new-agent.ts';

const holdsBack = new Set<AgentCommand['type']>(['cancel', 'delete_queued_message', 'end_run']);

type Listener = (event: AgentEvent, number: number) => void;

/** The app's way to the agents, which live in the engine. */
class NativeAIClient {
  private connected: VelmoraSSHModule | null = null;
  private readonly listeners = new Map<string, Set<Listener>>();
  private readonly closed = new Set<string>();

  async start(request: NewAgent, settings: AISettings, earlier: EarlierWords): Promise<string> {
    this.module();
    return startAgent(request, settings, earlier);
  }

  /** All that live, also those that an earlier page began. */
  async list(): Promise<LiveAgentSession[]> {
    return this.module().listAI();
  }

  /** Subscribe first: events may overtake the state. It tells the number of the last one that it holds. */
  async takeOver(id: string): Promise<AgentSessionState> {
    return this.module().takeOverAI(id);
  }

  /** Resolves when the agent has taken the command. */
  send(id: string, command: AgentCommand): Promise<void> {
    return holdsBack.has(command.type) ? holdAgentBack(id, command) : sendToAgent(id, command);
  }

  async close(id: string): Promise<void> {
    this.closed.add(id);
    this.listeners.delete(id);
    await closeAgent(id);
  }

  /** By anyone in this page. */
  isClosed(id: string): boolean {
    return this.closed.has(id);
  }

  subscribe(id: string, listener: Listener): Unlisten {
    this.module();
    const listeners = this.listeners.get(id) ?? new Set();
    this.listeners.set(id, listeners.add(listener));
    return () => {
      listeners.delete(listener);
      if (listeners.size === 0 && this.listeners.get(id) === listeners) this.listeners.delete(id);
    };
  }

  /** Looked up at each call: the platform comes after this file. */
  private module(): VelmoraSSHModule {
    const module = getVelmoraNativeModule();
    if (module === this.connected) return module;
    this.connected = module;
    module.listen('onAIEvent', ({ aiSessionId, number, event }) => {
      for (const listener of this.listeners.get(aiSessionId) ?? []) listener(event, number);
    });
    return module;
  }
}

export const aiClient = new NativeAIClient();
