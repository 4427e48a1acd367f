import type { SystemdServiceDetail } from '#contract/ssh/systemd.ts';
import { formatMoment } from '#core/localization/format-moment.ts';
import { i18n } from '#core/localization/i18n.ts';
import { formatSystemdBytes } from '#sftp/entries/format-file-size.ts';
import { stateLabel } from '#tools/panel/state-label.ts';
import type { Fact } from '#tools/sheet/fact-list.tsx';

export function serviceFacts(detail: SystemdServiceDetail, openFile: (path: string) => void): Fact[] {
  const { activeState, subState, mainPid, memoryCurrent, fragmentPath } = detail;
  const fact = (name: FactName, value: Fact[1]): [string, Fact[1]] => [
    i18n.t(`tools:systemd.details.${name}`),
    value,
  ];
  return [
    fact('loadState', stateLabel(detail.loadState)),
    fact('status', `${stateLabel(activeState)} · ${stateLabel(subState)}`),
    fact('boot', stateLabel(detail.unitFileState)),
    fact('mainProcess', mainPid || undefined),
    fact('exitStatus', detail.execMainStatus),
    fact('memory', memoryCurrent ? formatSystemdBytes(memoryCurrent) : undefined),
    fact('tasks', detail.tasksCurrent),
    fact('restartCount', detail.restartCount),
    fact('startedAt', formatMoment(detail.activeEnterAt)),
    fact('stoppedAt', formatMoment(detail.inactiveEnterAt)),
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
