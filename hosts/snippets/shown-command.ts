/** Its first line: joined into one, several would read as another command. */
export function shownCommand(content: string): string {
  const [first = '', ...others] = content.trim().split('\n', 2);
  return others.length > 0 ? `${first} …` : first;
}
