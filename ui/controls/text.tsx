import type { ComponentPropsWithRef } from 'react';
import { classNames } from './class-names.ts';
import styles from './text.module.css';

export interface TextProps extends ComponentPropsWithRef<'span'> {
  variant?: 'title' | 'subtitle' | 'body' | 'label' | 'caption' | 'code' | 'rowName' | 'rowDetail';
  /** The element that says what the text is: a heading, a paragraph. */
  as?: 'span' | 'p' | 'div' | 'h1' | 'h2' | 'h3' | 'code' | 'pre';
  /** A longer text is cut short after so many lines. */
  lines?: number;
}

/** In characters: more than any window has room for. A name of megabytes would hold the page up all the same. */
const longestLine = 2000;

export function Text({
  variant = 'body',
  as = 'span',
  lines,
  className,
  style,
  children,
  ...rest
}: TextProps) {
  // All of them take the properties of a span.
  const Element = as as 'span';
  return (
    <Element
      className={classNames(
        styles.text,
        styles[variant],
        lines === 1 && styles.oneLine,
        lines !== undefined && lines > 1 && styles.clamped,
        className,
      )}
      style={lines !== undefined && lines > 1 ? { WebkitLineClamp: lines, ...style } : style}
      {...rest}
    >
      {lines !== undefined && typeof children === 'string'
        ? children.slice(0, lines * longestLine)
        : children}
    </Element>
  );
}
