import { Play, RotateCw, Square } from 'lucide-react';
import type { SystemdAction, SystemdUnitState } from '#contract/ssh/systemd.ts';
import { Button } from '#ui/controls/button.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './service-buttons.module.css';
import { serviceSwitch } from './service-switch.ts';

interface ServiceButtonsProps {
  service: SystemdUnitState;
  disabled: boolean;
  onAction: (action: SystemdAction) => void;
}

/** What a service is mostly opened for; the menu has the rest. */
export function ServiceButtons({ service, disabled, onAction }: ServiceButtonsProps) {
  const { t } = useTranslation('tools');
  // A service that fails and starts again, over and over, must be stopped; the menu can start it.
  const isRunning = /^(active|activating|reloading)$/.test(service.activeState);
  const { action, isAllowed } = serviceSwitch(service, isRunning);
  return (
    <div className={styles.buttons}>
      <Button
        variant="secondary"
        className={styles[action]}
        icon={action === 'stop' ? Square : Play}
        label={t(`systemd.actions.${action}`)}
        disabled={disabled || !isAllowed}
        onClick={() => onAction(action)}
      />
      <Button
        variant="secondary"
        icon={RotateCw}
        label={t('systemd.actions.restart')}
        disabled={disabled}
        onClick={() => onAction('restart')}
      />
    </div>
  );
}
