import type { ComponentPropsWithRef } from 'react';
import { classNames } from './class-names.ts';
import styles from './screen.module.css';

interface ScreenProps extends ComponentPropsWithRef<'div'> {
  /** The sides on which the content keeps clear of the system's bars and of a camera. */
  edges?: readonly ('top' | 'left' | 'right' | 'bottom')[];
}

// For its type: a main element takes the properties of a div.
const Main = 'main' as 'div';

/** The root of a page. */
export function Screen({ edges = ['top', 'left', 'right'], className, ...rest }: ScreenProps) {
  return (
    <Main className={classNames(styles.screen, ...edges.map((edge) => styles[edge]), className)} {...rest} />
  );
}
