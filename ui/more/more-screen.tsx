import { ArrowRightLeft, Braces, Cloud, KeyRound, Network, Settings2 } from 'lucide-react';
import { isOfficialAccountAvailable } from '#core/account/account-settings.ts';
import { i18n } from '#core/localization/i18n.ts';
import type { TextKey } from '#core/localization/text-key.ts';
import { GroupedSection } from '#ui/controls/card.tsx';
import type { Icon } from '#ui/controls/icon.ts';
import { PageHeader } from '#ui/controls/page-header.tsx';
import { PageScroll } from '#ui/controls/page-scroll.tsx';
import { Screen } from '#ui/controls/screen.tsx';
import { SettingsRow } from '#ui/controls/settings-row.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { RowGroup } from '#ui/library/row-group.tsx';
import { navigation } from '#ui/navigation/navigation.ts';
import type { Path } from '#ui/navigation/paths.ts';
import { OfficialAccountRow } from './official-account-row.tsx';
import { useOfficialAccount } from './use-official-account.ts';

interface MoreRow {
  path: Path;
  title: TextKey;
  icon: Icon;
  color: string;
}

const sections: MoreRow[][] = [
  [
    { path: '/credentials', title: 'settings:rows.credentials', icon: KeyRound, color: '#1677ff' },
    { path: '/snippets', title: 'settings:rows.snippets', icon: Braces, color: '#6366f1' },
    { path: '/network-proxies', title: 'networkProxies:title', icon: Network, color: '#0ea5e9' },
  ],
  [{ path: '/port-forwarding', title: 'tools:portForwarding.title', icon: ArrowRightLeft, color: '#0ea5e9' }],
  [
    { path: '/sync', title: 'settings:rows.sync', icon: Cloud, color: '#0284c7' },
    { path: '/settings', title: 'settings:title', icon: Settings2, color: '#64748b' },
  ],
];

interface MoreScreenProps {
  /** Why sync doesn't come through: it waits for an answer or the password, or fails. */
  syncTrouble?: 'conflict' | 'locked' | 'failed' | null;
}

/** The third tab: leads to everything that is neither a host nor a session. */
export function MoreScreen({ syncTrouble = null }: MoreScreenProps) {
  const { t } = useTranslation('navigation');
  const account = useOfficialAccount();
  return (
    <Screen>
      <PageScroll contentWidth="list" contentContainerStyle={{ gap: 20 }}>
        <PageHeader title={t('tabs.more')} />
        {isOfficialAccountAvailable() && (
          <GroupedSection>
            <OfficialAccountRow
              account={account}
              density="compact"
              showSubtitle={false}
              onPress={() => navigation.push('/account')}
            />
          </GroupedSection>
        )}
        {sections.map((rows) => (
          <RowGroup key={rows[0]?.path} density="compact">
            {rows.map(({ path, title, icon, color }) => (
              <SettingsRow
                key={path}
                icon={icon}
                iconColor="#ffffff"
                iconBackgroundColor={color}
                density="compact"
                title={i18n.t(title)}
                subtitle={
                  path === '/sync' && syncTrouble
                    ? i18n.t(`sync:settings.pageStatus.${syncTrouble}Title`)
                    : undefined
                }
                onPress={() => navigation.push(path)}
              />
            ))}
          </RowGroup>
        ))}
      </PageScroll>
    </Screen>
  );
}
