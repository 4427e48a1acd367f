import { Children, Fragment, isValidElement, type ReactNode } from 'react';
import { GroupedSection } from '#ui/controls/card.tsx';
import { SettingsRowDivider } from '#ui/controls/settings-row.tsx';

interface RowGroupProps {
  /** As its rows. */
  density?: 'default' | 'compact';
  /** The lines go from edge to edge: for rows without an icon. */
  longLines?: boolean;
  children: ReactNode;
}

/** Rows as one group, with a line between two. */
export function RowGroup({ density = 'default', longLines = false, children }: RowGroupProps) {
  return (
    <GroupedSection>
      {Children.toArray(children).map((row, index) => (
        <Fragment key={isValidElement(row) ? row.key : index}>
          {index > 0 && <SettingsRowDivider density={density} long={longLines} />}
          {row}
        </Fragment>
      ))}
    </GroupedSection>
  );
}
