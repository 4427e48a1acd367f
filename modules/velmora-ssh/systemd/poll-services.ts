import type { SystemdOverview, SystemdService } from '#contract/ssh/systemd.ts';
import type { Connection } from '#modules/velmora-ssh/connection/connection.ts';
import { mapInTurns } from '#modules/velmora-ssh/in-turns.ts';
import { runSystemctl } from './run-systemctl.ts';
import { readSystemdOverview } from './systemd-overview.ts';

interface Look {
  overview: SystemdOverview;
  /** Units that systemd lists and tells nothing about. */
  untold: ReadonlySet<string>;
}

/** Reads all about every service once, and then only how each one does, until there is a new one. */
export function createServiceLooks() {
  const looks = new WeakMap<Connection, Look>();

  return async (connection: Connection, isPoll: boolean): Promise<SystemdOverview> => {
    const last = looks.get(connection);
    let untold: Look['untold'] = new Set();
    if (isPoll && last?.overview.status.available) {
      const states = await readStates(connection);
      const known = new Set(last.overview.services.map(keyOf));
      const added = [...states.services.keys()].filter((key) => !known.has(key) && !last.untold.has(key));
      if (states.systemState && added.length === 0) {
        const overview = withStates(last.overview, states);
        looks.set(connection, { ...last, overview });
        return overview;
      }
      untold = new Set([...last.untold, ...added]);
    }
    const overview = await readSystemdOverview(connection);
    looks.set(connection, { overview, untold });
    return overview;
  };
}

type ServiceState = Pick<SystemdService, 'activeState' | 'subState'>;

interface States {
  /** Empty when the service manager doesn't answer. */
  systemState: string;
  services: ReadonlyMap<string, ServiceState>;
}

/** The same unit name may exist in both scopes. */
const keyOf = ({ scope, name }: Pick<SystemdService, 'scope' | 'name'>) => `${scope} ${name}`;

async function readStates(connection: Connection): Promise<States> {
  const { stdout } = await runSystemctl(connection, false, script);
  const [state = '', system = '', user = ''] = stdout.split('\0');
  const services = new Map([...(await readList(system, 'system')), ...(await readList(user, 'user'))]);
  return { systemState: state.replace('SystemState=', ''), services };
}

const script = `
list() { manage list-units --type=service --all --plain --no-legend; }
printf '%s\\0' "$(manage show -p SystemState)" "$(list)"
scope=--user
list 2>/dev/null`;

/**
 * Name, load state, active state and sub-state, which are single words. A failed unit has a mark before its name, which
 * can be matched in one way only: a long row of them would else take hours.
 */
const line = /^[* ]*([^\s*]\S*\.service) +(\S+) +(\S+) +(\S+)/gm;

function readList(list: string, scope: SystemdService['scope']): Promise<[string, ServiceState][]> {
  return mapInTurns(list.matchAll(line), ([, name = '', load, activeState = '', subState = '']) =>
    load === 'not-found' ? null : [keyOf({ scope, name }), { activeState, subState }],
  );
}

/** One that isn't listed any more has ended without a trace. */
const ended: ServiceState = { activeState: 'inactive', subState: 'dead' };

const withStates = (overview: SystemdOverview, { systemState, services }: States): SystemdOverview => ({
  status: { ...overview.status, systemState },
  services: overview.services.map((service) => ({ ...service, ...(services.get(keyOf(service)) ?? ended) })),
  updatedAt: Date.now(),
});
