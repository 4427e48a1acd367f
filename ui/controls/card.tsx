import type { ComponentPropsWithRef } from 'react';
import styles from './card.module.css';
import { classNames } from './class-names.ts';

export function Card({ className, ...rest }: ComponentPropsWithRef<'div'>) {
  return <div className={classNames(styles.card, className)} {...rest} />;
}

/** A stack of rows that reads as one rounded group. */
export function GroupedSection({ className, ...rest }: ComponentPropsWithRef<'div'>) {
  return <div className={classNames(styles.group, className)} {...rest} />;
}
