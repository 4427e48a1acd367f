import type { ComponentProps } from 'react';
import { classNames } from '#ui/controls/class-names.ts';
import styles from './panel-row.module.css';

/** A row of a list that opens what it names. Its class lays out the parts. */
export const PanelRow = ({ className, ...rest }: ComponentProps<'button'>) => (
  <button type="button" className={classNames(styles.row, className)} {...rest} />
);
