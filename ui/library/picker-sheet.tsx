import type { ReactNode } from 'react';
import { FormSheet } from '#ui/controls/form-sheet.tsx';
import { PageScroll } from '#ui/controls/page-scroll.tsx';
import { SearchField } from '#ui/controls/search-field.tsx';
import styles from './picker-sheet.module.css';

interface PickerSheetProps {
  visible: boolean;
  title: string;
  /** Null: there is too little to search. */
  search: { text: string; placeholder: string; onChange: (text: string) => void } | null;
  /** At the end of the header. */
  action?: { label: string; onPress: () => void };
  onClose: () => void;
  /** The sheet has gone. */
  onClosed?: () => void;
  children: ReactNode;
}

/** A choice of one record. The search stands still above the list. */
export function PickerSheet({
  visible,
  title,
  search,
  action,
  onClose,
  onClosed,
  children,
}: PickerSheetProps) {
  return (
    <FormSheet
      visible={visible}
      title={title}
      showSaveAction={action !== undefined}
      saveLabel={action?.label}
      canSave
      onSave={() => action?.onPress()}
      onClose={onClose}
      onClosed={onClosed}
      scrollable={false}
    >
      {search && (
        <div className={styles.search}>
          <SearchField value={search.text} onChangeText={search.onChange} placeholder={search.placeholder} />
        </div>
      )}
      <PageScroll contentContainerStyle={{ gap: 12, maxWidth: 672, paddingInline: 16, paddingTop: 10 }}>
        {children}
      </PageScroll>
    </FormSheet>
  );
}
