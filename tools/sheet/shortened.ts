/** What a server tells may be of any length, and the browser would lay all of it out. */
export const shortened = (text: string, most: number): string =>
  text.length > most ? `${text.slice(0, most)}…` : text;
