/*
 * Gives each library host that is asked for one lasting object, which logs in on first use and
 * shares its connection among the steps that overlap. A step enters by use(), which takes the
 * current line or opens one, counts itself in, waits for the login and then works under a signal
 * that aborts with the step or with the line. Once the last step has left, a timer hangs up, and
 * the next step opens a new line. A login that the server has refused is remembered for a while
 * and not tried again.
 */
import { isDeepStrictEqual } from 'node:util';
import type { AIGlobalHost, HostLogin } from '#contract/ssh/agent.ts';
import { ToolFailure } from '#modules/velmora-ssh/agent/tools/tool.ts';
import { unlessAborted } from '#modules/velmora-ssh/connection/deadline.ts';
import { type AgentHost, type AgentHosts, cutOff, type HostAccess } from './agent-host.ts';
import { connectHost, type FindLogin, HostKeyUnknown, LoginRefused } from './connect-host.ts';

/** A connection that nothing uses stays for what comes next. */
const restMs = 60_000;
const refusedMs = 600_000;

/** Connects to the hosts of the library as they are needed. */
export function createGlobalHosts(
  known: ReadonlyMap<string, AIGlobalHost>,
  findLogin: FindLogin,
): AgentHosts {
  // Hosts handed out so far. An id must lead to the same object again, because its connection and
  // its refused login live in that object.
  const hosts = new Map<string, AgentHost & { close(): void }>();
  return {
    find({ hostId }) {
      const found = hostId && (hosts.get(hostId) ?? known.get(hostId));
      if (!found) throw new ToolFailure(hostId?.startsWith('zorvane:') ? elsewhere : unknown);
      // Only a host made here has `use`; a bare entry of the library goes on to be wrapped.
      if ('use' in found) return found;
      const host = createGlobalHost({ ...found, name: clearName(found, known) }, findLogin);
      hosts.set(found.id, host);
      return host;
    },
    isWanted({ id }, words) {
      // If the words mention "shop" but not "mail", only shop is wanted; if they mention neither,
      // both are.
      const mentioned = [...known.values()].filter(words.mention);
      return !mentioned.length || mentioned.some((host) => host.id === id);
    },
    close() {
      for (const host of hosts.values()) host.close();
    },
  };
}

const unknown = 'There is no host with this id. Look for it with search_hosts.';
/** The conversation has begun there. */
const elsewhere =
  'This host is none of those of the instance that the user has chosen by now. Ask him to choose its own one again. Another host of its name is another server.';

/**
 * By the name alone the user couldn't tell which of two he approves a step on. A server of a bastion has its instance's:
 * another instance may have one of that name.
 */
function clearName(
  { source, id, name, address, port, searchText = '' }: AIGlobalHost,
  known: ReadonlyMap<string, AIGlobalHost>,
) {
  const look = lookOf(name);
  const isAlone = [...known.values()].every((other) => other.id === id || lookOf(other.name) !== look);
  const place = `${address}:${port} ${searchText}`.trim();
  if (!isAlone) return `${name} (${place})`;
  return source === 'zorvane' ? `${name} (${address})` : name;
}

/**
 * "Web-1" and "WEB 1" both become "web1" and so count as one look. NFKC first turns full-width
 * letters into plain ones.
 */
const lookOf = (name: string): string =>
  name
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]/gu, '');

/**
 * `users` counts the steps at work, and `resting` is set when it falls to zero.
 */
interface Line {
  opening: Promise<HostAccess>;
  lost: AbortController;
  users: number;
  resting?: NodeJS.Timeout;
}

function createGlobalHost(config: AIGlobalHost, findLogin: FindLogin): AgentHost & { close(): void } {
  const { id, name, address, port, restrictedShell } = config;
  // Both "default" and no policy at all end as null, which leaves the choice to the prompt.
  const policy = config.source === 'local' ? config.aiCommandPolicy : undefined;
  let line: Line | null = null;
  let refused: { login: HostLogin; reason: LoginRefused } | null = null;

  // Clears `line` only if it is still this one: the late end of an old connection must not drop
  // its successor. The login may still be under way, so the connection is closed as soon as it
  // exists.
  const hangUp = (ending: Line, reason: string) => {
    clearTimeout(ending.resting);
    if (line === ending) line = null;
    ending.lost.abort(new ToolFailure(reason));
    ending.opening.then(
      ({ connection }) => connection.close(),
      () => {},
    );
  };

  async function logIn(signal: AbortSignal): Promise<HostAccess> {
    const find = async (isKeyUnknown?: boolean) => {
      const found = await findLogin(config, signal, isKeyUnknown).catch((error: Error) => {
        throw new ToolFailure(`This host can't be reached: ${error.message}`);
      });
      signal.throwIfAborted();
      return found;
    };
    // Fetched anew each time, so a login that the user has corrected differs from the refused one
    // and is tried at once.
    let login = await find();
    // After a few failures many a server lets nobody in any more who comes from the user's address.
    if (refused && isDeepStrictEqual(refused.login, login)) throw refused.reason;
    // Goes round again only if the user's decision about an unknown key has changed the login;
    // otherwise the failure is thrown.
    for (;;) {
      try {
        return await connectHost(login, signal);
      } catch (reason) {
        if (reason instanceof HostKeyUnknown) {
          const before = login;
          login = await find(true);
          // Jump hosts have their own keys.
          if (!isDeepStrictEqual(login, before)) continue;
        }
        if (reason instanceof LoginRefused) {
          refused = { login, reason };
          setTimeout(() => {
            refused = null;
          }, refusedMs).unref();
        }
        throw reason;
      }
    }
  }

  function connect(): Line {
    const lost = new AbortController();
    // The login hangs on the line's signal, not on that of the step that began it, as other steps
    // may be waiting for it too.
    const fresh: Line = { lost, users: 0, opening: logIn(lost.signal) };
    fresh.opening.then(
      ({ connection }) => connection.onLost(({ message }) => hangUp(fresh, cutOff(message))),
      () => hangUp(fresh, 'No connection.'),
    );
    return fresh;
  }

  return {
    id,
    name,
    machine: `${address.trim().toLowerCase()}:${port}`,
    isRestricted: restrictedShell ?? false,
    policy: policy === 'default' ? null : (policy ?? null),
    async use(signal, work) {
      line ??= connect();
      // Nothing is awaited before the count goes up, so the rest timer can't hang up in between.
      const used = line;
      clearTimeout(used.resting);
      used.users++;
      try {
        const either = AbortSignal.any([signal, used.lost.signal]);
        const access = await unlessAborted(either, used.opening);
        return await unlessAborted(either, work(access, either));
      } finally {
        used.users--;
        if (!used.users) {
          // After an aborted step the line goes at once, otherwise after 60 seconds of rest.
          const idle = signal.aborted ? 0 : restMs;
          used.resting = setTimeout(() => hangUp(used, 'The connection was not used.'), idle).unref();
        }
      }
    },
    close() {
      if (line) hangUp(line, 'The chat was closed.');
    },
  };
}
