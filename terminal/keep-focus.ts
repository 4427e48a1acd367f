import type { MouseEvent } from 'react';

/**
 * For what stands beside a terminal: that keeps the focus, and with it the phone's keyboard. The sheets that are opened from
 * there aren't part of it, though React sends their events here.
 */
export function keepFocus(event: MouseEvent): void {
  if (event.currentTarget.contains(event.target as Node)) event.preventDefault();
}
