import { Children, Fragment, isValidElement, type ReactNode } from 'react';
import { GroupedSection } from '#ui/controls/card.tsx';
import { SettingsRowDivider } from '#ui/controls/settings-row.tsx';

/** Rows as one group, with a line between two. */
export function RowGroup({ children }: { children: ReactNode }) {
  return (
    <GroupedSection>
      {Children.toArray(children).map((row, index) => (
        <Fragment key={isValidElement(row) ? row.key : index}>
          {index > 0 && <SettingsRowDivider />}
          {row}
        </Fragment>
      ))}
    </GroupedSection>
  );
}
