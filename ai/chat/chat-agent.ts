import { aiClient } from '#ai/agent/ai-client.ts';
import { loadGlobalAIContext } from '#ai/agent/global-ai-context.ts';
import type { EarlierWords } from '#ai/agent/new-agent.ts';
import type { AISettings } from '#ai/settings/ai-settings.ts';
import { readAISettings } from '#ai/settings/ai-settings-store.host.ts';
import type { Unlisten } from '#contract/listen.ts';
import type { AgentCommand, AgentSessionState, AIGlobalHost, LiveAgentSession } from '#contract/ssh/agent.ts';
import type { AgentEvent } from '#contract/ssh/agent-events.ts';
import {
  subscribeCloudSyncDataApplied,
  subscribeLocalDataChanges,
} from '#core/local-data/local-change-events.ts';
import { i18n } from '#core/localization/i18n.ts';
import { order } from '#platform/order.ts';
import { instanceAssetsState } from '#session/bastion/instance-assets.ts';
import { type AIChatScope, conversationsOf } from './chat-scope.ts';

interface ChatAgentListeners {
  onEvent: (event: AgentEvent) => void;
  /** What could not be loaded of the hosts that it may use; null when all is there. */
  onHostsLoaded: (warnings: string | null) => void;
}

/** What an agent was started with. Another one takes its place once this no longer holds. */
interface Configuration {
  settings: string;
  /** The list that it may look for hosts in. */
  hosts: string;
  libraryVersion: number;
}

interface FollowedSession {
  id: string;
  unlisten: Unlisten;
  /** What has come before the state that it follows on is shown. */
  early: { event: AgentEvent; number: number }[] | null;
}

/** By session. Those of an earlier page have none. */
const configurations = new Map<string, Configuration>();

/**
 * Rejects when the host can't be reached within seconds. What a command needs first would wait for it, however long: the
 * command itself doesn't.
 */
export const hostAnswers = order(readAISettings);

/** Commands on their way, by scope: a chat that is opened again waits for what it was left with. */
const underway = new Map<Promise<unknown>, string>();

/**
 * The agent behind a chat. It is started when there is something for it to do, and goes on when the chat is left: the
 * next chat of the scope finds it again.
 */
export class ChatAgent {
  private readonly scope: AIChatScope;
  private readonly listeners: ChatAgentListeners;
  private session: FollowedSession | null = null;
  private starting: Promise<string> | null = null;
  private commands = 0;
  private timesGivenUp = 0;
  private isLeft = false;

  constructor(scope: AIChatScope, listeners: ChatAgentListeners) {
    this.scope = scope;
    this.listeners = listeners;
  }

  get isThere(): boolean {
    return this.session !== null && !this.isGone;
  }

  /** Another chat of this page has gone on with the conversation, or it was deleted. */
  get isGone(): boolean {
    return this.session !== null && aiClient.isClosed(this.session.id);
  }

  /**
   * Goes on with the agent that has this conversation, if there is one. Its events wait for `hearFrom`. Others that
   * nobody needs any more end.
   */
  async takeOver(conversationId: string | null): Promise<AgentSessionState | 'busy elsewhere' | null> {
    await Promise.allSettled([...underway].filter(([, key]) => key === this.key).map(([command]) => command));
    // The console shows what a terminal's agent is doing.
    const isShown = (session: LiveAgentSession) =>
      this.scope.kind === 'global' && conversationId !== null && session.conversationId === conversationId;
    const concerned = (await aiClient.list()).filter(
      (session) => this.isOfScope(session) || isShown(session),
    );
    const hasIt = (session: LiveAgentSession) =>
      // A conversation that has just begun may not be stored yet.
      conversationId ? session.conversationId === conversationId : session.busy;
    const isTaken = concerned.some(
      (session) => session.busy && hasIt(session) && !this.isOfTerminal(session),
    );
    // While another terminal works on that conversation, this one goes on with what it has begun itself.
    const own = concerned.find(
      (session) =>
        this.isOfTerminal(session) && (isTaken && conversationId ? session.conversationId : hasIt(session)),
    );
    const unneeded = concerned.filter(
      (session) =>
        session !== own &&
        !session.busy &&
        this.isOfScope(session) &&
        (hasIt(session) || this.isOfTerminal(session)),
    );
    await Promise.all(unneeded.map(({ aiSessionId }) => end(aiSessionId)));
    if (!own) return isTaken ? 'busy elsewhere' : null;
    if (this.isLeft) return null;
    this.follow(own.aiSessionId, []);
    try {
      return await aiClient.takeOver(own.aiSessionId);
    } catch (error) {
      // It has ended meanwhile.
      this.unfollow();
      throw error;
    }
  }

  /** The state is shown: now what has happened since, and all that comes. */
  hearFrom({ lastEvent }: AgentSessionState): void {
    const early = this.session?.early ?? [];
    if (this.session) this.session.early = null;
    for (const { event, number } of early) if (number > lastEvent) this.listeners.onEvent(event);
  }

  /** Drops what waits until it is ready: a "cancel" for the agent that is there would overtake that. False: nothing does. */
  giveUp(): boolean {
    if (!this.starting) return false;
    this.timesGivenUp++;
    return true;
  }

  /**
   * Arrives in its order, also when the chat is left meanwhile. `isAtWork`: the agent can't be replaced now, whatever has
   * changed. False: the command was given up.
   */
  async send(command: AgentCommand, conversationId: string | null, isAtWork: boolean): Promise<boolean> {
    this.commands++;
    const { timesGivenUp } = this;
    const sending = (async () => {
      const isReady = isAtWork && !this.starting;
      const [id] =
        this.session && isReady
          ? [this.session.id]
          : await Promise.all([this.prepare(conversationId), hostAnswers()]);
      const isWanted = timesGivenUp === this.timesGivenUp;
      if (isWanted) await aiClient.send(id, command);
      return isWanted;
    })();
    underway.set(sending, this.key);
    try {
      return await sending;
    } finally {
      underway.delete(sending);
      this.commands--;
      if (this.isLeft) this.leave();
    }
  }

  /** Starts it, so that it is ready by the time that the user has written his question. */
  prepare(conversationId: string | null): Promise<string> {
    this.starting ??= this.findOrStart(conversationId).finally(() => {
      this.starting = null;
    });
    return this.starting;
  }

  async state(): Promise<AgentSessionState | null> {
    return this.session && this.isThere ? aiClient.takeOver(this.session.id) : null;
  }

  /** The chat is closed; the agent goes on if it has a conversation. */
  leave(): void {
    this.isLeft = true;
    if (this.commands === 0) this.unfollow();
  }

  /** The conversation is over. */
  async end(): Promise<void> {
    const { session } = this;
    this.leave();
    if (session) await end(session.id);
  }

  private async findOrStart(conversationId: string | null): Promise<string> {
    const settings = await readAISettings();
    const { session } = this;
    const known = session && configurations.get(session.id);
    const wanted = relevantSettings(settings);
    const version = libraryVersion;
    const isGlobal = this.scope.kind === 'global';
    if (session && known?.settings === wanted && (!isGlobal || known.libraryVersion === version)) {
      return session.id;
    }

    const hosts = isGlobal ? await this.loadHosts(settings) : [];
    const configuration = { settings: wanted, hosts: JSON.stringify(hosts), libraryVersion: version };
    if (session && known?.settings === wanted && known.hosts === configuration.hosts) {
      configurations.set(session.id, configuration);
      return session.id;
    }

    const agentId = session && !this.isGone ? session.id : null;
    const id = await start(this.scope, settings, hosts, { agentId, conversationId });
    configurations.set(id, configuration);
    this.unfollow();
    if (session) await end(session.id);
    // It was only prepared, for nothing.
    if (this.isLeft && this.commands === 0) await end(id);
    else this.follow(id);
    return id;
  }

  private async loadHosts({ includeHostRemark }: AISettings): Promise<AIGlobalHost[]> {
    const { globalHosts, warnings } = await loadGlobalAIContext(includeHostRemark);
    this.listeners.onHostsLoaded(warnings.join('\n') || null);
    return globalHosts;
  }

  private get key(): string {
    return conversationsOf(this.scope).scopeTargetId;
  }

  private unfollow(): void {
    this.session?.unlisten();
    this.session = null;
  }

  private follow(id: string, early: FollowedSession['early'] = null): void {
    const unlisten = aiClient.subscribe(id, (event, number) => {
      if (session.early) session.early.push({ event, number });
      else this.listeners.onEvent(event);
    });
    const session: FollowedSession = { id, unlisten, early };
    this.session = session;
  }

  private isOfScope({ scopeKind, scopeTargetId }: LiveAgentSession): boolean {
    const own = conversationsOf(this.scope);
    return scopeKind === own.scopeType && scopeTargetId === own.scopeTargetId;
  }

  private isOfTerminal({ terminalSessionId }: LiveAgentSession): boolean {
    return this.scope.kind === 'global' || terminalSessionId === this.scope.nativeSessionId;
  }
}

async function start(
  scope: AIChatScope,
  settings: AISettings,
  globalHosts: AIGlobalHost[],
  earlier: EarlierWords,
): Promise<string> {
  const { scopeTargetId } = conversationsOf(scope);
  const { language } = i18n;
  return aiClient.start(
    scope.kind === 'terminal'
      ? { language, scopeKind: 'terminal', terminalSessionId: scope.nativeSessionId, scopeTargetId }
      : { language, scopeKind: 'global', scopeTargetId: 'default', globalHosts },
    settings,
    earlier,
  );
}

async function end(id: string): Promise<void> {
  configurations.delete(id);
  // It may have ended by itself.
  await aiClient.close(id).catch(() => {});
}

function relevantSettings(settings: AISettings): string {
  const { displayLevel, recentOutputLines, ...relevant } = settings;
  return JSON.stringify([i18n.language, relevant]);
}

/** Counts changes: as long as none has come, no host needs to be looked at again. */
let libraryVersion = 0;
for (const subscribe of [
  subscribeLocalDataChanges,
  subscribeCloudSyncDataApplied,
  instanceAssetsState.listen,
]) {
  subscribe(() => {
    libraryVersion++;
  });
}
