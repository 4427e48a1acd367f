import type { ReactNode } from 'react';
import { NavigationHeader } from '#ui/controls/navigation-header.tsx';
import { PageScroll } from '#ui/controls/page-scroll.tsx';
import { Screen } from '#ui/controls/screen.tsx';
import { SearchField } from '#ui/controls/search-field.tsx';
import { navigation } from '#ui/navigation/navigation.ts';

interface LibraryPageProps {
  title: string;
  /** What adds a record. */
  action: ReactNode;
  search?: { text: string; placeholder: string; onChange: (text: string) => void };
  children: ReactNode;
}

/** The page of one kind of records. */
export function LibraryPage({ title, action, search, children }: LibraryPageProps) {
  return (
    <Screen>
      <PageScroll variant="navigation">
        <NavigationHeader title={title} action={action} onBack={navigation.back} />
        {search && (
          <SearchField value={search.text} onChangeText={search.onChange} placeholder={search.placeholder} />
        )}
        {children}
      </PageScroll>
    </Screen>
  );
}
