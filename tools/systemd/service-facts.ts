import type { SystemdServiceDetail } from '#contract/ssh/systemd.ts';
import { i18n } from '#core/localization/i18n.ts';
import { formatSystemdBytes } from '#sftp/entries/format-file-size.ts';
import type { Fact } from '#tools/sheet/fact-list.tsx';
import { systemdStateLabel } from './service-texts.ts';

export function serviceFacts(detail: SystemdServiceDetail, openFile: (path: string) => void): Fact[] {
  const { activeState, subState, mainPid, memoryCurrent, fragmentPath } = detail;
  const fact = (name: FactName, value: Fact[1]): [string, Fact[1]] => [
    i18n.t(`tools:systemd.details.${name}`),
    value,
  ];
  return [
    fact('loadState', systemdStateLabel(detail.loadState)),
    fact('status', `${systemdStateLabel(activeState)} · ${systemdStateLabel(subState)}`),
    fact('boot', systemdStateLabel(detail.unitFileState)),
    fact('mainProcess', mainPid || undefined),
    fact('exitStatus', detail.execMainStatus),
    fact('memory', memoryCurrent ? formatSystemdBytes(memoryCurrent) : undefined),
    fact('tasks', detail.tasksCurrent),
    fact('restartCount', detail.restartCount),
    fact('startedAt', detail.activeEnterAt),
    fact('stoppedAt', detail.inactiveEnterAt),
    [...fact('configFile', fragmentPath), fragmentPath ? () => openFile(fragmentPath) : undefined],
  ];
}

type FactName =
  | 'loadState'
  | 'status'
  | 'boot'
  | 'mainProcess'
  | 'exitStatus'
  | 'memory'
  | 'tasks'
  | 'restartCount'
  | 'startedAt'
  | 'stoppedAt'
  | 'configFile';
