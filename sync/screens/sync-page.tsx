import type { ReactNode } from 'react';
import { NavigationHeader } from '#ui/controls/navigation-header.tsx';
import { PageScroll } from '#ui/controls/page-scroll.tsx';
import { Screen } from '#ui/controls/screen.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { navigation } from '#ui/navigation/navigation.ts';

interface SyncPageProps {
  action?: ReactNode;
  titleAccessory?: ReactNode;
  children: ReactNode;
}

export function SyncPage({ children, ...header }: SyncPageProps) {
  const { t } = useTranslation('sync');
  return (
    <Screen>
      <PageScroll variant="navigation" contentWidth="form">
        <NavigationHeader title={t('settings.title')} onBack={navigation.back} {...header} />
        {children}
      </PageScroll>
    </Screen>
  );
}
