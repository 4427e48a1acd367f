import type { JSONText } from '#contract/json-text.ts';
import type { Unlisten } from '#contract/listen.ts';
import type {
  AgentCommand,
  AgentSessionState,
  AgentStartRequest,
  LiveAgentSession,
} from '#contract/ssh/agent.ts';
import type { AIConversation } from '#contract/ssh/agent-conversation.ts';
import type { AgentEvent } from '#contract/ssh/agent-events.ts';
import type { VelmoraSSHModule } from '#contract/velmora-ssh.ts';
import { getOfficialAccessToken } from '#core/account/official-account-service.ts';
import { getVelmoraNativeModule } from '#session/native-client/native-module.ts';

type Without<Name extends string, Type> = Type extends unknown ? Omit<Type, Name> : never;
type NewAgent = Without<'initialConversation', AgentStartRequest>;
type Listener = (event: AgentEvent) => void;

/** These cost tokens, so the official service wants to know who sends them. */
const commandsWithToken: AgentCommand['type'][] = ['prompt', 'retry_from_message', 'compact'];

/** The app's way to the agents, which live in the engine. */
class NativeAIClient {
  private connected: VelmoraSSHModule | null = null;
  private readonly listeners = new Map<string, Set<Listener>>();
  private readonly official = new Set<string>();
  private readonly closed = new Set<string>();

  /** With the conversation that it goes on with. `isOfficial`: its commands carry a fresh token of the account. */
  async start(
    request: NewAgent,
    conversation: JSONText<AIConversation> | null,
    isOfficial: boolean,
    startAgent = this.module().startAI,
  ): Promise<string> {
    // A long conversation would take time to read and to write again.
    const text = `${JSON.stringify(request).slice(0, -1)},"initialConversation":${conversation}}`;
    const id = await startAgent(text);
    if (isOfficial) this.official.add(id);
    return id;
  }

  /** All that live, also those that an earlier page began. */
  async list(): Promise<LiveAgentSession[]> {
    return JSON.parse(await this.module().listAI());
  }

  /** Later events follow on this state, so subscribe first. */
  async takeOver(id: string, isOfficial = false): Promise<AgentSessionState> {
    if (isOfficial) this.official.add(id);
    return JSON.parse(await this.module().takeOverAI(id));
  }

  /** Resolves when the agent has taken the command. */
  async send(id: string, command: AgentCommand): Promise<void> {
    const needsToken = this.official.has(id) && commandsWithToken.includes(command.type);
    const access = needsToken ? { officialAccessToken: await getOfficialAccessToken() } : {};
    await this.module().sendAI(id, JSON.stringify({ ...command, ...access }));
  }

  async close(id: string): Promise<void> {
    this.closed.add(id);
    this.official.delete(id);
    this.listeners.delete(id);
    await this.module().closeAI(id);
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
    module.listen('onAIEvent', ({ aiSessionId, eventJSON }) => {
      const listeners = this.listeners.get(aiSessionId);
      if (!listeners) return;
      const event: AgentEvent = JSON.parse(eventJSON);
      for (const listener of listeners) listener(event);
    });
    return module;
  }
}

export const aiClient = new NativeAIClient();
