import { AppDialog } from '#ui/controls/app-dialog.tsx';
import { Button } from '#ui/controls/button.tsx';
import { FormMessage } from '#ui/controls/form-message.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useIsSeen } from '#ui/controls/use-is-seen.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './network-proxy-upgrade-notice.module.css';
import { useProxyUpgradeNotice } from './use-proxy-upgrade-notice.ts';

/** Asks the user to update the other devices, which would overwrite the proxies. */
export function NetworkProxyUpgradeNotice() {
  const { t } = useTranslation('networkProxies');
  const { visible, saving, message, confirm } = useProxyUpgradeNotice();
  const isSeen = useIsSeen(visible);
  return (
    <AppDialog
      visible={visible}
      accessibilityLabel={t('upgradeNotice.title')}
      dismissible={false}
      onClose={() => {}}
    >
      <div className={styles.content}>
        <Text as="h2" className={styles.title}>
          {t('upgradeNotice.title')}
        </Text>
        <Text as="p" className={styles.description}>
          {t('upgradeNotice.description')}
        </Text>
        <Text as="p" className={styles.warning}>
          {t('upgradeNotice.warning')}
        </Text>
        <FormMessage message={message} />
      </div>
      <Button
        className={styles.confirm}
        label={t('upgradeNotice.confirm')}
        loading={saving}
        aria-disabled={saving || !isSeen}
        onClick={confirm}
      />
    </AppDialog>
  );
}
