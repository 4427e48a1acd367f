import { Play, Power, RefreshCw, RotateCw, Square, SquareTerminal } from 'lucide-react';
import type { SystemdAction, SystemdServiceDetail } from '#contract/ssh/systemd.ts';
import { ToolMenu } from '#tools/sheet/tool-menu.tsx';
import type { NativeMenuAction } from '#ui/controls/native-action-menu.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { serviceSwitch } from './service-switch.ts';

interface SystemdServiceActionsMenuProps {
  /** Null until it has been loaded: nothing can then be changed. */
  detail: SystemdServiceDetail | null;
  busy: boolean;
  onAction: (action: SystemdAction) => void;
  onFollowLogs: () => void;
  onRefresh: () => void;
}

export function SystemdServiceActionsMenu({
  detail,
  busy,
  onAction,
  onFollowLogs,
  onRefresh,
}: SystemdServiceActionsMenuProps) {
  const { t } = useTranslation('tools');
  const main = detail && serviceSwitch(detail);
  const startsAtBoot = /^enabled/.test(detail?.unitFileState ?? '');
  const action = (name: SystemdAction, changes: Partial<NativeMenuAction>): NativeMenuAction => ({
    id: name,
    title: t(`systemd.actions.${name}`),
    destructive: name === 'stop' || name === 'disable',
    disabled: !detail,
    onPress: () => onAction(name),
    ...changes,
  });
  return (
    <ToolMenu
      accessibilityLabel={t('systemd.actions.more')}
      busy={busy}
      actions={[
        action(main?.action ?? 'start', {
          icon: main?.action === 'stop' ? Square : Play,
          disabled: !main?.isAllowed,
        }),
        action('restart', { icon: RotateCw }),
        action(startsAtBoot ? 'disable' : 'enable', {
          icon: Power,
          disabled: !detail || /^(static|masked)$/.test(detail.unitFileState),
        }),
        {
          id: 'follow',
          title: t('systemd.actions.followLogs'),
          icon: SquareTerminal,
          onPress: onFollowLogs,
        },
        { id: 'refresh', title: t('systemd.actions.refresh'), icon: RefreshCw, onPress: onRefresh },
      ]}
    />
  );
}
