const twoDigits = '2-digit';
const style = {
  year: 'numeric',
  month: twoDigits,
  day: twoDigits,
  hour: twoDigits,
  minute: twoDigits,
} as const;

/**
 * When something has happened on a server, written alike for a file, a process and a lost connection. Takes milliseconds
 * since 1970; empty without any. For the page alone: the host may be in another zone than who reads it.
 */
export function formatMoment(time: number): string {
  // Made anew each time, as the zone may change under an open page.
  return time && Math.abs(time) <= latest ? new Date(time).toLocaleString(undefined, style) : '';
}

/** What a date can hold. */
const latest = 8.64e15;
