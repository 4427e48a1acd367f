/** Which hosts of a list match a search: each word may stand in another of a host's texts, as in "web europe". */
export function createHostSearch<Host extends object>(
  textsOf: (host: Host) => readonly (string | undefined)[],
): <Each extends Host>(hosts: readonly Each[], query: string) => Each[] {
  /** Made at the first search: the list must not wait for it, nor every letter. */
  const texts = new WeakMap<Host, string>();
  const textOf = (host: Host) => {
    let text = texts.get(host);
    if (text === undefined) {
      // No word holds a line feed, so it matches inside one of the texts.
      text = textsOf(host).join('\n').toLowerCase();
      texts.set(host, text);
    }
    return text;
  };
  return (hosts, query) => {
    const words = query.toLowerCase().match(/\S+/g) ?? [];
    return hosts.filter((host) => words.every((word) => textOf(host).includes(word)));
  };
}
