import styles from './announce.module.css';

/** A screen reader hears of changes only, so it is always there. */
const region = document.createElement('div');
region.className = styles.region ?? '';
// What lies over the page hides all but what says so itself.
region.ariaLive = 'polite';
document.body.append(region);

/** What comes in quick succession is heard one after the other. */
const mostLines = 3;

/** Tells a screen reader what a change on the screen tells the eye. */
export function announce(text: string): void {
  const line = document.createElement('div');
  line.textContent = text;
  region.append(line);
  if (region.childElementCount > mostLines) region.firstElementChild?.remove();
}
