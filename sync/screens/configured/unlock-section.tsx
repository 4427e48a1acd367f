import { KeyRound, LockOpen } from 'lucide-react';
import { useState } from 'react';
import { SyncSection } from '#sync/screens/sync-section.tsx';
import { UnlockFields } from '#sync/screens/unlock-fields.tsx';
import type { SyncAction } from '#sync/screens/use-sync-action.ts';
import { Button } from '#ui/controls/button.tsx';
import { GroupedSection } from '#ui/controls/card.tsx';
import { SettingsRow } from '#ui/controls/settings-row.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { unlock } from './transfers.ts';

interface UnlockSectionProps {
  /** The last one, which the place no longer takes. */
  isRemembered: boolean;
  action: SyncAction;
  /** Something runs. */
  disabled: boolean;
  onReset: () => void;
}

/** Asks for the sync password, and helps whoever has forgotten it. */
export function UnlockSection({ isRemembered, action, disabled, onReset }: UnlockSectionProps) {
  const { t } = useTranslation('sync');
  const [passphrase, setPassphrase] = useState('');
  const [chosen, setRemember] = useState<boolean | null>(null);
  const remember = chosen ?? isRemembered;
  const submit = () => void unlock(action, passphrase, remember);
  return (
    <SyncSection title={t('settings.sections.unlock')}>
      <UnlockFields
        passphrase={passphrase}
        onPassphraseChange={setPassphrase}
        remember={remember}
        onRememberChange={setRemember}
        onSubmit={() => !disabled && submit()}
      />
      <Button
        icon={LockOpen}
        label={t('settings.unlockAndContinue')}
        loading={action.busy === 'unlock'}
        disabled={passphrase === '' || (disabled && action.busy !== 'unlock')}
        onClick={submit}
      />
      <GroupedSection>
        <SettingsRow
          icon={KeyRound}
          iconColor="var(--warning-text)"
          title={t('settings.resetPassphrase')}
          subtitle={t('settings.resetPassphraseWarning')}
          disabled={disabled}
          onPress={onReset}
        />
      </GroupedSection>
    </SyncSection>
  );
}
