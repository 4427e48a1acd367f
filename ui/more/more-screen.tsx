import { ArrowRightLeft, Braces, Cloud, KeyRound, Network, Settings2 } from 'lucide-react';
import { isOfficialAccountAvailable } from '#core/account/account-settings.ts';
import { i18n } from '#core/localization/i18n.ts';
import { GroupedSection } from '#ui/controls/card.tsx';
import { PageHeader } from '#ui/controls/page-header.tsx';
import { PageScroll } from '#ui/controls/page-scroll.tsx';
import { Screen } from '#ui/controls/screen.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { navigation } from '#ui/navigation/navigation.ts';
import { type Entry, EntryGroup } from './entry-group.tsx';
import { OfficialAccountRow } from './official-account-row.tsx';
import { useOfficialAccount } from './use-official-account.ts';

const sections: Entry[][] = [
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
  /** Why sync doesn't come through: it waits for its user, or fails. */
  syncTrouble?: 'conflict' | 'locked' | 'serverKey' | 'failed' | null;
}

/** The third tab: leads to everything that is neither a host nor a session. */
export function MoreScreen({ syncTrouble = null }: MoreScreenProps) {
  const { t } = useTranslation('navigation');
  const account = useOfficialAccount();
  const syncNote = syncTrouble ? i18n.t(`sync:settings.pageStatus.${syncTrouble}Title`) : undefined;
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
        {sections.map((entries) => (
          <EntryGroup key={entries[0]?.path} entries={entries} subtitles={{ '/sync': syncNote }} />
        ))}
      </PageScroll>
    </Screen>
  );
}
