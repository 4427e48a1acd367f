import type { SystemdOverview, SystemdService, SystemdStatus } from '#contract/ssh/systemd.ts';
import type { Connection } from '#modules/velmora-ssh/connection/connection.ts';
import { readProperties, runSystemctl } from './run-systemctl.ts';

export async function readSystemdOverview(connection: Connection): Promise<SystemdOverview> {
  const { stdout, stderr } = await runSystemctl(connection, false, script);
  const [version = '', booted, state = '', system = '', user = ''] = stdout.split('\0');
  const status = statusOf({
    version: /^systemd (\S+)/.exec(version)?.[1] ?? '',
    isBooted: Boolean(booted),
    systemState: state.replace('SystemState=', ''),
    stderr,
  });
  const services = [...(await readServices(system, 'system')), ...(await readServices(user, 'user'))];
  return { status, services: status.available ? services : [], updatedAt: Date.now() };
}

function statusOf(facts: {
  version: string;
  isBooted: boolean;
  systemState: string;
  stderr: string;
}): SystemdStatus {
  const { version, systemState } = facts;
  const message = facts.stderr.trim();
  const status = { installed: true, available: false, version, systemState };
  if (systemState) return { ...status, available: true, errorCode: '', message: '' };
  if (!version) {
    return {
      ...status,
      installed: false,
      errorCode: 'not_installed',
      message: 'This server has no systemd.',
    };
  }
  if (!facts.isBooted) {
    return { ...status, errorCode: 'not_booted', message: 'This server was not started with systemd.' };
  }
  return {
    ...status,
    errorCode: /connect to .*bus/i.test(message) ? 'bus_unavailable' : 'unavailable',
    message,
  };
}

// Units that run or once did, and files of others that could. Templates are no units yet. "show" stops at a unit that
// it can't tell about, so it has to go on behind it. A user often has no manager of his own, which is no fault.
const script = `
services() {
  manage show -p SystemState >/dev/null || return
  set -f
  set -- $( {
    manage list-units --type=service --all --plain --no-legend
    manage list-unit-files --type=service --no-legend
  } | sed -n 's/^[* ]*\\([^ ]*[^@ ]\\.service\\).*/\\1/p' | sort -u)
  while [ $# -gt 0 ]; do
    shown=$(manage show -p Id,Description,LoadState,ActiveState,SubState,UnitFileState,FragmentPath -- "$@")
    printf '%s\\n\\n' "$shown"
    count=$(printf '%s' "$shown" | grep -c '^Id=')
    [ "$count" -lt $# ] || break
    shift $((count + 1))
  done
}
printf '%s\\0' "$(systemctl --version 2>/dev/null)" "$(ls -d /run/systemd/system 2>/dev/null)" \\
  "$(manage show -p SystemState)" "$(services)"
scope=--user
services 2>/dev/null`;

async function readServices(output: string, scope: SystemdService['scope']): Promise<SystemdService[]> {
  const services = (await readProperties(output))
    .filter(({ Id, LoadState }) => Id && LoadState !== 'not-found')
    .map(
      (unit): SystemdService => ({
        name: unit.Id ?? '',
        description: unit.Description ?? '',
        activeState: unit.ActiveState ?? '',
        subState: unit.SubState ?? '',
        unitFileState: unit.UnitFileState ?? '',
        scope,
        origin: isPackaged(unit) ? 'system' : 'custom',
      }),
    );
  // Other names of a unit bring it again.
  return [...new Map(services.map((service) => [service.name, service])).values()];
}

/** Packages keep to these folders; /run holds what is generated at each start. A masked unit has no file. */
const isPackaged = ({ FragmentPath = '', LoadState }: Record<string, string>) =>
  !FragmentPath || LoadState === 'masked' || /^(\/usr)?\/(lib|share)\/|^\/run\/|^\/nix\//.test(FragmentPath);
