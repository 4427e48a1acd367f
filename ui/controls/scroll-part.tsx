import type { ComponentPropsWithRef } from 'react';
import { classNames } from './class-names.ts';
import styles from './scroll-part.module.css';

/** What may be long, in a column with parts that stay in sight. */
export const ScrollPart = ({ className, ...rest }: ComponentPropsWithRef<'section'>) => (
  <div className={styles.part}>
    <section className={classNames(styles.scroll, className)} {...rest} />
  </div>
);
