/*
 * Gives settings screens their common frame: a scrolling page whose header carries the title, an
 * optional action and a way back.
 */
import type { ReactNode } from 'react';
import { NavigationHeader } from '#ui/controls/navigation-header.tsx';
import { PageScroll, type PageScrollProps } from '#ui/controls/page-scroll.tsx';
import { Screen } from '#ui/controls/screen.tsx';
import { navigation } from '#ui/navigation/navigation.ts';

/**
 * The width's type comes from PageScroll, so both accept the same values. A page that names none
 * gets 'form'.
 */
interface SettingsPageProps extends Pick<PageScrollProps, 'contentWidth'> {
  title: string;
  /** At the right end of the header. */
  action?: ReactNode;
  children: ReactNode;
}

export const SettingsPage = ({ title, action, contentWidth = 'form', children }: SettingsPageProps) => (
  <Screen>
    <PageScroll variant="navigation" contentWidth={contentWidth}>
      <NavigationHeader title={title} action={action} onBack={navigation.back} />
      {children}
    </PageScroll>
  </Screen>
);
