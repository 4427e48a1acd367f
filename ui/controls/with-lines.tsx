import { Children, Fragment, isValidElement, type ReactNode } from 'react';

/** Rows with a line between two. */
export const withLines = (rows: ReactNode, line: ReactNode) =>
  Children.toArray(rows).map((row, index) => (
    <Fragment key={isValidElement(row) ? row.key : index}>
      {index > 0 && line}
      {row}
    </Fragment>
  ));
