import { i18n } from '#core/localization/i18n.ts';
import type { TextKey } from '#core/localization/text-key.ts';
import { EmptyState } from '#ui/controls/empty-state.tsx';
import { NavigationBar } from '#ui/controls/navigation-bar.tsx';
import { Screen } from '#ui/controls/screen.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { navigation } from '#ui/navigation/navigation.ts';

/** For a screen that only a link from outside can reach before it is built. */
export function PlannedScreen({ title }: { title: TextKey }) {
  const { t } = useTranslation('page');
  return (
    <Screen>
      <NavigationBar title="" onBack={navigation.back} />
      <EmptyState title={i18n.t(title)} description={t('planned')} />
    </Screen>
  );
}
