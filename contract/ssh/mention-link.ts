/**
 * A host or a group in a message: `[name](velmora://mention/host?source=local&id=...)`. Backslash and brackets of the
 * name are escaped. The groups are the name as written, the address and its type. No name or address is longer: where
 * thousands begin and none ends, each would be read up to the end of the text.
 */
export const mentionLink =
  /\[((?:[^\\[\]\r\n]|\\[\\[\]]|\\(?![\\[\]])){1,300})\]\((velmora:\/\/mention\/(host|group)\?[^)\s]{1,1000})\)/g;

export const escapeMentionName = (name: string): string =>
  name.replace(/[\r\n]+/g, ' ').replace(/[\\[\]]/g, '\\$&');

export const readMentionName = (written: string): string => written.replace(/\\([\\[\]])/g, '$1');
