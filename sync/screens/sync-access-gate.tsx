import { useState } from 'react';
import type { CloudSyncConfig } from '#contract/ssh/sync-config.ts';
import { translateError } from '#core/errors/translate-error.ts';
import type { SyncAccess } from '#sync/access/sync-owner.ts';
import { SyncSection } from '#sync/screens/sync-section.tsx';
import { Button } from '#ui/controls/button.tsx';
import { GroupedSection } from '#ui/controls/card.tsx';
import { StatusPill } from '#ui/controls/status-pill.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { OfficialAccountRow } from '#ui/more/official-account-row.tsx';
import { useOfficialSignIn } from '#ui/more/use-official-sign-in.ts';
import { navigation } from '#ui/navigation/navigation.ts';
import { FieldGroup } from './connection/field-group.tsx';
import { RemoveRow } from './remove-row.tsx';
import { SyncErrorBanner } from './status/sync-error-banner.tsx';
import { SyncInfoRow } from './status/sync-info-row.tsx';
import styles from './sync-access-gate.module.css';
import { SyncPage } from './sync-page.tsx';
import type { SyncAction } from './use-sync-action.ts';

interface SyncAccessGateProps {
  access: Exclude<SyncAccess, { status: 'allowed' }>;
  config: CloudSyncConfig | null;
  action: SyncAction;
}

/** Stands in the way while nobody is signed in, or somebody else than the one who has set up sync. */
export function SyncAccessGate({ access, config, action }: SyncAccessGateProps) {
  const { t } = useTranslation('sync');
  const { t: settings } = useTranslation('settings');
  const [failure, setFailure] = useState<string | null>(null);
  const { isWaiting, signIn, cancel } = useOfficialSignIn((error) => setFailure(translateError(error)));
  const manageAccount = () => navigation.push('/account');
  return (
    <SyncPage
      titleAccessory={config && <StatusPill label={t('settings.access.pausedBadge')} tone="warning" />}
    >
      <div className={styles.message}>
        <Text as="h2" className={styles.title}>
          {t(config ? 'settings.access.pausedTitle' : 'settings.access.title')}
        </Text>
        <Text as="p" className={styles.description}>
          {description()}
        </Text>
        {access.status === 'signed-out' ? (
          <>
            <Button
              label={t('settings.access.login')}
              disabled={action.busy !== null}
              onClick={() => {
                setFailure(null);
                signIn();
              }}
            />
            {isWaiting && (
              <>
                <Text className={styles.description}>{settings('account.loginWaiting')}</Text>
                <Button variant="secondary" label={settings('account.cancelLogin')} onClick={cancel} />
              </>
            )}
          </>
        ) : (
          <Button
            label={t('settings.access.switchAccount')}
            disabled={action.busy !== null}
            onClick={manageAccount}
          />
        )}
      </div>
      {access.account && (
        <SyncSection title={t('settings.officialAccount')}>
          <GroupedSection>
            <OfficialAccountRow account={access.account} onPress={manageAccount} />
          </GroupedSection>
        </SyncSection>
      )}
      {config && (
        <SyncSection title={t('settings.access.savedConfiguration')}>
          <FieldGroup>
            <SyncInfoRow label={t('settings.provider')} value={t(`providers.${config.provider}`)} />
            <SyncInfoRow
              label={t('settings.access.owner')}
              value={config.ownerAccountMail || config.ownerAccountId}
            />
            <RemoveRow action={action} />
          </FieldGroup>
        </SyncSection>
      )}
      <SyncErrorBanner message={failure ?? action.error} />
    </SyncPage>
  );

  function description() {
    if (access.status === 'account-mismatch') {
      return t('settings.access.accountMismatchDescription', { account: access.ownerAccountMail });
    }
    return t(config ? 'settings.access.signedOutPaused' : 'settings.access.signedOutDescription');
  }
}
