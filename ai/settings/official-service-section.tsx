/*
 * Shows the official service in the settings: the balance, the portal and the billing page, each
 * only if the build has the address for it. The balance is fetched when the row appears, when
 * another user signs in and on each press. Without a user the same row leads to the account page
 * instead.
 */
import { CreditCard, ExternalLink, Globe, RefreshCw } from 'lucide-react';
import { useEffect, useState } from 'react';
import { translateError } from '#core/errors/translate-error.ts';
import { localeFormat } from '#core/localization/locale-format.ts';
import { platform } from '#platform/platform.ts';
import { SettingsRow } from '#ui/controls/settings-row.tsx';
import { openExternalPage } from '#ui/external-pages/open-external-page.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { RowGroup } from '#ui/library/row-group.tsx';
import { useOfficialAccount } from '#ui/more/use-official-account.ts';
import { navigation } from '#ui/navigation/navigation.ts';
import { getOfficialAIWallet } from './official-ai-wallet.host.ts';
import { SettingsSection } from './settings-section.tsx';

/** For builds that know the service. */
export function OfficialServiceSection() {
  const { t } = useTranslation('ai');
  const { aiPortalUrl, aiBillingUrl } = platform().build;
  // A page that fails to open is passed over in silence.
  const open = (address: string) => void openExternalPage(address).catch(() => {});
  return (
    <SettingsSection title={t('settings.officialService')}>
      <RowGroup>
        {aiPortalUrl && <BalanceRow />}
        {aiPortalUrl && (
          <SettingsRow
            icon={Globe}
            title={t('settings.officialPortal')}
            subtitle={aiPortalUrl}
            trailingIcon={ExternalLink}
            onPress={() => open(aiPortalUrl)}
          />
        )}
        {aiBillingUrl && (
          <SettingsRow
            icon={CreditCard}
            title={t('settings.officialBilling')}
            trailingIcon={ExternalLink}
            onPress={() => open(aiBillingUrl)}
          />
        )}
      </RowGroup>
    </SettingsSection>
  );
}

function BalanceRow() {
  const { t } = useTranslation('ai');
  const userId = useOfficialAccount()?.user.id;
  // The number itself means nothing. Raising it makes the effect run again for the same user.
  const [request, setRequest] = useState(0);
  // The formatted balance or the text of an error; null while the answer is awaited, which is what
  // makes the row busy.
  const [value, setValue] = useState<string | null>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each press asks anew.
  useEffect(() => {
    if (!userId) return;
    // Belongs to this run of the effect alone. If the user changes or presses again, the cleanup
    // clears it, and a late answer can't overwrite the newer one.
    let isCurrent = true;
    const show = (text: string) => isCurrent && setValue(text);
    // Takes the previous balance away, so that it isn't shown for another user.
    setValue(null);
    getOfficialAIWallet().then(
      ({ balance }) =>
        show(balance === null ? '—' : localeFormat.formatNumber(balance, { maximumFractionDigits: 6 })),
      (error) => show(translateError(error)),
    );
    return () => {
      isCurrent = false;
    };
  }, [userId, request]);

  return (
    <SettingsRow
      icon={RefreshCw}
      title={t('settings.officialBalance')}
      value={userId ? (value ?? undefined) : t('settings.officialBalanceLogin')}
      busy={userId !== undefined && value === null}
      onPress={() => (userId ? setRequest(request + 1) : navigation.push('/account'))}
    />
  );
}
