import type { ReactNode } from 'react';
import { GroupedSection } from '#ui/controls/card.tsx';
import { SettingsRowDivider } from '#ui/controls/settings-row.tsx';
import { withLines } from '#ui/controls/with-lines.tsx';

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
      {withLines(children, <SettingsRowDivider density={density} long={longLines} />)}
    </GroupedSection>
  );
}
