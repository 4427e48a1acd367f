import { AppError } from '#core/errors/app-error.ts';

/** The name as it will be used. Throws what is wrong with it. */
export function validateRemoteName(text: string): string {
  const name = text.trim();
  if (!name) throw new AppError('sftp:screen.validation.required');
  if (name === '.' || name === '..') throw new AppError('sftp:screen.validation.dot');
  if (/[/\\]/.test(name)) throw new AppError('sftp:screen.validation.separator');
  if (name.includes('\0')) throw new AppError('sftp:screen.validation.nullCharacter');
  return name;
}

export const joinRemotePath = (directory: string, name: string): string =>
  `${directory.replace(/(?<!\/)\/+$/, '')}/${name}`;

/** Where a file stands, so that a new name never moves it. */
export const remoteParent = (path: string): string => path.slice(0, path.lastIndexOf('/')) || '/';

/**
 * The name for the eye. A line feed would hide what follows it, a change of the writing direction would show
 * "gpj.exe" as "exe.jpg", and bytes that are no text have no letters of their own.
 */
export const shownName = (name: string): string =>
  name
    // biome-ignore lint/suspicious/noControlCharactersInRegex: these are the ones to show.
    .replace(/[\u0000-\u001f]/g, (sign) => String.fromCharCode(0x2400 + sign.charCodeAt(0)))
    .replace(/[\u007f\u202a-\u202e\u2066-\u2069\uef80-\uefff]/g, '\ufffd');

/** Adds a number in front of the ending until nothing else has the name. */
export function freeName(wanted: string, isTaken: (name: string) => boolean): string {
  const [stem, ending] = splitEnding(wanted);
  let name = wanted;
  for (let number = 1; isTaken(name); number++) name = `${stem} (${number})${ending}`;
  return name;
}

/** The ending begins with the last dot; a dot at the front begins none. */
function splitEnding(name: string): [stem: string, ending: string] {
  const dot = name.lastIndexOf('.');
  return dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, ''];
}

/** What gives way to another name: that of a packed folder keeps both its endings. */
export const stemOf = (name: string): string => splitEnding(name)[0].replace(/(?<=.)\.tar$/, '');
