import { KeyRound } from 'lucide-react';
import type { SignedInAccount } from '#core/account/official-account-record.ts';
import { i18n } from '#core/localization/i18n.ts';
import { GroupedSection } from '#ui/controls/card.tsx';
import { PageScroll } from '#ui/controls/page-scroll.tsx';
import { Screen } from '#ui/controls/screen.tsx';
import { SettingsRow } from '#ui/controls/settings-row.tsx';
import { SwipeableRow, type SwipeRowAction } from '#ui/controls/swipeable-row.tsx';
import { toast } from '#ui/controls/toast.tsx';
import { LibraryRow } from '#ui/library/library-row.tsx';
import { RowGroup } from '#ui/library/row-group.tsx';
import { OfficialAccountRow } from '#ui/more/official-account-row.tsx';
import { longName } from './sample-texts.ts';

const nothing = () => {};

const swipeActions = (name: string): SwipeRowAction[] =>
  (
    [
      ['common:actions.copy', undefined],
      ['common:actions.edit', 'neutral'],
      ['common:actions.delete', 'danger'],
    ] as const
  ).map(([label, tone]) => ({
    label: i18n.t(label),
    accessibilityLabel: `${i18n.t(label)} ${name}`,
    ...(tone && { tone }),
    onPress: () => toast.message(`${i18n.t(label)} ${name}`),
  }));

const account = (user: Partial<SignedInAccount['user']>) =>
  ({ user: { id: '1', ...user } }) as SignedInAccount;

export function ListGallery() {
  return (
    <Screen>
      <PageScroll>
        <RowGroup>
          {['web-01', 'web-02', longName].map((name) => (
            <SwipeableRow key={name} actions={swipeActions(name)}>
              <SettingsRow
                icon={KeyRound}
                title={name}
                subtitle="root"
                onPress={() => toast.message(`${i18n.t('common:actions.open')} ${name}`)}
              />
            </SwipeableRow>
          ))}
        </RowGroup>
        <LibraryRow icon={KeyRound} title="web-01" selected onPress={nothing} />
        {[null, account({ name: 'Ada', mail: 'ada@example.org' }), account({ mail: longName })].map(
          (each) => (
            <GroupedSection key={each?.user.mail ?? ''}>
              <OfficialAccountRow account={each} onPress={nothing} />
            </GroupedSection>
          ),
        )}
        <GroupedSection>
          <OfficialAccountRow account={null} density="compact" onPress={nothing} />
        </GroupedSection>
      </PageScroll>
    </Screen>
  );
}
