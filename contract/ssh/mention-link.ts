/**
 * A host or a group in a message: `[name](velmora://mention/host?source=local&id=...)`. Backslash and brackets of the
 * name are escaped. The groups are the name as written, the address and its type. No name is longer: one without an end
 * would be read again from each of its brackets.
 */
export const mentionLink =
  /\[((?:[^\\[\]\r\n]|\\[\\[\]]|\\(?![\\[\]])){1,300})\]\((velmora:\/\/mention\/(host|group)\?[^)\s]+)\)/g;

export const escapeMentionName = (name: string): string =>
  name.replace(/[\r\n]+/g, ' ').replace(/[\\[\]]/g, '\\$&');

export const readMentionName = (written: string): string => written.replace(/\\([\\[\]])/g, '$1');
