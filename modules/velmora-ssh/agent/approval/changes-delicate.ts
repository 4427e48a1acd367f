import { mostFolders } from './command-line.ts';
import { isDelicate, isDelicatePlace, resolvePath } from './places.ts';

/** What they name last becomes another file. */
const copies = /^(.*\/)?(cp|ln|install|rsync|scp)$/;
/** What they name is another file then, or none. */
const changes = /^(.*\/)?(mv|tee|sponge|sed|perl|patch|touch|rm|rmdir|unlink|chmod|chown|chgrp|setfacl)$/;
const writes = /^(.*\/)?(mv|tee|sponge|sed|perl|patch)$/;

/** Without an option like "-o" they leave alone what they name. Whoever isn't here may write to it. */
const looks =
  /^(.*\/)?(\[|test|cd|echo|printf|ls|cat|head|tail|less|more|z?[ef]?grep|zcat|wc|stat|file|du|df|diff|cmp|cut|strings|jq|column|sort|awk|sed|perl|readlink|realpath|which|md5sum|sha\d+sum|find|for|while|read|tar|zip|openssl|curl|wget|systemctl|journalctl|lsof|fuser|dpkg|id|date|sysctl)$/;
const starts =
  /^(env|nice|time|timeout|nohup|exec|command|xargs|do|then|else|if|elif|!|\{|-.*|\w+=.*|\d+[smh]?|)$/;

/** Where a page, a copy or what was packed goes: "-o x", "-C x". */
const target =
  /\s(?:-f(?:print\w*|ls)|-(?:key)?out|-\w*[oOCPdt]|--(?:output|directory|output-document|output-dir|target-directory))[=\s]?\s*([\w~/.][^\s]*)/g;

/** They lie in hidden files, and may name programs to start. */
const settingsOfTools = /\b(git|npm|pip3?|yarn|pnpm)\b[^;|&\n]*\sconfig\s/;

/** Of a folder like "/srv" only what lies there counts. */
const holdsDelicate = (path: string) =>
  /\w/.test(path) && isDelicatePlace(path) && isDelicatePlace(`${path}/x`);

/**
 * Whether a command, with its quotes gone, changes what only the user may let pass when it is written as a file. Takes
 * too much for a change rather than too little, as not all shell is understood here.
 */
export function changesDelicate(text: string): boolean {
  if (settingsOfTools.test(text)) return true;
  const entered = [...text.matchAll(/\bcd\s+([~/][^\s;|&]*)/g)].map(([, folder = '']) => folder);
  const folders = [...new Set(['~', ...entered])];
  if (folders.length > mostFolders) return true;
  const isAny = (paths: string[], test: (path: string) => boolean) =>
    paths.some((path) => folders.some((folder) => test(resolvePath(folder, path.replaceAll('\0', 'x')))));
  return (
    text
      .replace(/>[|&]/g, '>')
      // What a script calls.
      .replace(/(?<=\w)\(/g, ' ')
      .split(/[;|&()\n]/)
      .some((part) => {
        const written = [...part.matchAll(/>\s*([^\s<>]+)/g)].map(([, path = '']) => path);
        const words = part
          .replace(/\d?[<>]+\s*[^\s<>]*/g, ' ')
          // Of packages.
          .replace(/(?<![\w-])(?!sudo)[a-z][\w-]* install\b/, '')
          .replace(/\b(sudo|doas)(\s+-[ug]\s*[\w-]+|\s+-\w+)*/g, '')
          .split(/[\s,]+/);
        const at = words.findIndex((word) => copies.test(word) || changes.test(word));
        const program = words[at] ?? '';
        const operands = words.slice(at + 1).filter((word) => word && !word.startsWith('-'));
        if (/(sed|perl)$/.test(program)) {
          if (!/\s(-\w*i|--in-place)/.test(part)) return isAny(written, isDelicate);
          // The script.
          operands.shift();
        }
        const first = words.findIndex((word) => !starts.test(word));
        if (at < 0 && !looks.test(words[first] ?? '') && isAny(words.slice(first + 1), holdsDelicate))
          return true;
        if (/\b(tar|unzip|curl|wget|find|openssl|sort)\b/.test(part) || copies.test(program))
          written.push(...[...part.matchAll(target)].map(([, path = '']) => path));
        if (copies.test(program)) written.push(...operands.slice(-1));
        if (writes.test(program)) written.push(...operands);
        // A folder only takes it in.
        const isTaken = (path: string) =>
          isDelicate(path) && (!isDelicatePlace(path) || isDelicate(`${path}/x`));
        return isAny(written, isTaken) || (changes.test(program) && isAny(operands, isDelicatePlace));
      })
  );
}
