import type { ScreenState } from '#contract/ssh/screens.ts';
import type { Host } from '#core/hosts/host.ts';
import { getHost } from '#core/hosts/host-store.host.ts';
import type { NotesOfKind } from '#core/page-notes.ts';
import type { ManagedSSHSession } from './managed-session.ts';
import type { NativeSSHClient } from './native-client/ssh-client.ts';
import { noConnection, type SessionConnector } from './session-connector.ts';
import type { SessionNote } from './session-notes.ts';
import type { SessionOutputs } from './session-outputs.ts';
import type { SessionStore } from './session-store.ts';

export interface TakeOverOptions {
  client: NativeSSHClient;
  store: SessionStore;
  outputs: SessionOutputs;
  connector: SessionConnector;
  notes: NotesOfKind<SessionNote>;
  /** For a connection that broke while no page could bring it back. */
  reconnect: (id: string) => void;
}

/** A session as the page before has left it. */
interface LeftSession {
  id: string;
  note: SessionNote;
  /** Undefined before its first connection. */
  state: ScreenState | undefined;
}

/** Goes on with the sessions that live in the host. Resolves once their records are there; the screens follow. */
export async function takeOverSessions(options: TakeOverOptions): Promise<void> {
  const { client, store, outputs } = options;
  const [notes, states] = await Promise.all([options.notes.read(), client.listScreens()]);
  const left: LeftSession[] = await Promise.all(
    notes.map(async ([id, note]) => ({
      id,
      note: { ...note, host: await findHost(note) },
      state: states.find(({ screenId }) => screenId === id),
    })),
  );
  for (const { id } of left) outputs.open(id);
  store.restore(left.map(recordOf));
  // What the user has looked at last comes first.
  left.sort((one, other) => (other.note.lastFocusedAt ?? 0) - (one.note.lastFocusedAt ?? 0));
  for (const session of left) void goOn(session, options);

  // The page went away while it ended them.
  for (const { screenId, sessionId } of states.filter(({ screenId }) => !store.get(screenId))) {
    await client.disconnect(sessionId);
    await client.forgetScreen(screenId);
  }
}

/** As it is saved now; of a deleted one the note still knows. */
async function findHost({ hostId, zorvaneTarget, host }: SessionNote): Promise<Host | null> {
  return (!zorvaneTarget && (await getHost(hostId).catch(() => null))) || host;
}

function recordOf({ id, note, state }: LeftSession): ManagedSSHSession {
  const record = { ...noConnection, ...note, id, willReconnect: false, updatedAt: Date.now() };
  if (state && !state.closed) {
    const connectedAt = note.connectedAt ?? Date.now();
    return { ...record, nativeSessionId: state.sessionId, status: 'connected', error: null, connectedAt };
  }
  if (!state?.closed || !(note.status === 'connected' || isLost({ note, state }))) return record;
  const { closeReason } = state.closed;
  return { ...record, status: 'disconnected', error: null, connectedAt: null, closeReason };
}

/** Also when the page before has tried in vain: a new one means that the user is back. */
const isLost = ({ note, state }: Pick<LeftSession, 'note' | 'state'>): boolean =>
  state?.closed?.closeReason === 'transport-error' &&
  (note.status !== 'disconnected' || note.closeReason === 'transport-error');

async function goOn(session: LeftSession, { client, connector, reconnect }: TakeOverOptions): Promise<void> {
  const { id, note, state } = session;
  if (state && !state.closed) connector.takeOver(id, state.sessionId);
  if (state?.closed && note.status === 'connected') connector.showEnd(id, state.closed);
  // A new connection goes on below what the last one has shown.
  if (state) await client.showScreen(id).catch(() => {});
  if (isLost(session)) reconnect(id);
  else if (note.status === 'connecting' && (!state || state.closed)) await connector.connect(id);
}
