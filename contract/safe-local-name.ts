/** Bytes. File systems take 255; the rest is for what is put around a name: a number, a mark for unfinished files. */
const longestName = 240;
const longestEnding = 20;

const deviceOfWindows = /^(con|prn|aux|nul|(com|lpt)\d)(?=\.|$)/i;

/** What a file of a server is called on this machine: such names may lead out of a folder, or be no names here. */
export function safeLocalName(name: string): string {
  // The last ones change the writing direction, so that "gpj.exe" reads as "exe.jpg".
  // biome-ignore lint/suspicious/noControlCharactersInRegex: no name may hold them.
  const signs = /[\\/:*?"<>|\u0000-\u001f\u202a-\u202e\u2066-\u2069]/g;
  const safe = shorten(name.replace(signs, '_').trim().replace(deviceOfWindows, '$&_')).trim();
  return ['', '.', '..'].includes(safe) ? 'download' : safe;
}

/** Keeps the ending, which tells what the file is. */
function shorten(name: string): string {
  const dot = name.lastIndexOf('.');
  const ending = dot > 0 && name.length - dot <= longestEnding ? name.slice(dot) : '';
  const stem = [...name.slice(0, name.length - ending.length)].slice(0, longestName);
  while (new TextEncoder().encode(stem.join('') + ending).length > longestName) stem.pop();
  return stem.join('') + ending;
}
