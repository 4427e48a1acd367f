import type { SessionPurpose } from '#contract/ssh/connection.ts';
import type { SFTPFavoriteScope } from '#core/hosts/sftp-favorite-records.ts';
import { createVelmoraId } from '#core/velmora-id.ts';
import { zorvaneAssetHost, zorvaneAssetHostId } from './bastion/zorvane-asset-host.ts';
import type { ZorvaneAsset } from './bastion/zorvane-assets.ts';
import { type ListedHost, leadsToHost } from './leads-to-host.ts';
import type { ManagedSSHSession, WantedSession } from './managed-session.ts';
import type { SessionStore } from './session-store.ts';

export interface OpenSessionOptions {
  purpose?: SessionPurpose;
  protocol?: ManagedSSHSession['protocol'];
  /** For a new session that takes the place of one that is gone. */
  id?: string;
}

/** Finds sessions and opens new ones: the same for the host, which owns them, and for a page, which shows them. */
export abstract class SessionDirectory {
  protected readonly store: SessionStore;

  constructor(store: SessionStore) {
    this.store = store;
  }

  /** Opens this session, unless there is one with this id. */
  protected abstract begin(id: string, wanted: WantedSession): void;

  readonly subscribeStore: SessionStore['subscribe'] = (listener) => this.store.subscribe(listener);

  /** Newest first; the same list until something changes. */
  readonly getSessionsSnapshot = (): readonly ManagedSSHSession[] => this.store.list();

  getSession(id: string): ManagedSSHSession | null {
    return this.store.get(id);
  }

  /** In whatever status. */
  getMostRecentTerminalSession(host: ListedHost): ManagedSSHSession | null {
    return this.mostRecent((each) => each.purpose === 'terminal' && leadsToHost(each, host));
  }

  getMostRecentConnectedTerminalSession(host: ListedHost): ManagedSSHSession | null {
    return this.mostRecent(
      (each) => each.purpose === 'terminal' && each.status === 'connected' && leadsToHost(each, host),
    );
  }

  /** Where the screen goes when this session is closed: to another terminal, a shell of the same host first. */
  getPreferredReturnSession(id: string): ManagedSSHSession | null {
    const closed = this.store.get(id);
    if (!closed) return null;
    const isCandidate = (each: ManagedSSHSession) =>
      each.id !== id && each.purpose === 'terminal' && each.status !== 'disconnected';
    const isSameHost = (each: ManagedSSHSession) => isCandidate(each) && each.hostId === closed.hostId;
    return (
      this.mostRecent((each) => isSameHost(each) && each.target.kind === 'shell') ??
      this.mostRecent(isSameHost) ??
      this.mostRecent(isCandidate)
    );
  }

  /** What its marked folders are kept under. */
  getSFTPFavoriteScope(id: string): SFTPFavoriteScope | undefined {
    const session = this.store.get(id);
    if (!session) return undefined;
    if (!session.zorvaneTarget) return `host:${session.hostId}`;
    const { profileId, asset } = session.zorvaneTarget;
    return `zorvane:${encodeURIComponent(profileId)}/${encodeURIComponent(asset.id)}`;
  }

  /** Gives the new session's id at once; how its connection gets on stands in the record. */
  openHostSession(hostId: string, { protocol = 'ssh', ...options }: OpenSessionOptions = {}): string {
    return this.open({ hostId, protocol }, options);
  }

  /** As `openHostSession`, for an asset behind a bastion. The user may have to approve the access in the browser. */
  openZorvaneSession(
    profileId: string,
    asset: ZorvaneAsset,
    options: Omit<OpenSessionOptions, 'protocol'> = {},
  ): string {
    const hostId = zorvaneAssetHostId(profileId, asset.id);
    const host = zorvaneAssetHost(profileId, asset);
    const zorvaneTarget = { profileId, asset };
    return this.open({ hostId, protocol: 'ssh', host, zorvaneTarget }, options);
  }

  /** One more terminal at the same server, which begins with this command. */
  openForCommand(
    { hostId, protocol, host, way, zorvaneTarget }: ManagedSSHSession,
    firstCommand: string,
  ): string {
    const server = { hostId, protocol, host, ...(way && { way }), ...(zorvaneTarget && { zorvaneTarget }) };
    return this.open({ ...server, firstCommand }, {});
  }

  private open(
    wanted: Omit<WantedSession, 'purpose'>,
    { purpose = 'terminal', id = createVelmoraId() }: OpenSessionOptions,
  ): string {
    this.begin(id, { ...wanted, purpose });
    return id;
  }

  private mostRecent(matches: (session: ManagedSSHSession) => boolean): ManagedSSHSession | null {
    const shownAt = (session: ManagedSSHSession) => session.lastFocusedAt ?? session.createdAt;
    return (
      this.store
        .list()
        .filter(matches)
        .sort((one, other) => shownAt(other) - shownAt(one))[0] ?? null
    );
  }
}
