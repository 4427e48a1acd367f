import { setTimeout as sleep } from 'node:timers/promises';
import { createFailure, namedFailure } from '#contract/failure.ts';
import type { GitSync } from '#contract/ssh/sync-config.ts';
import { mapInTurns } from '#modules/velmora-ssh/in-turns.ts';
import { type GitObject, objectName, PackTooLarge, writePack } from './git-pack.ts';
import {
  type CloudFile,
  commitPatienceMs,
  dataFile,
  type Place,
  pathParts,
  refusal,
  versionConflict,
} from './place.ts';
import { unpack } from './unpack-beside.ts';
import { readWebAddress, textOf } from './web-address.ts';
import type { WebClient } from './web-client.ts';

/** Of branches and tags. */
const longestList = 16 * 1024 * 1024;
/** Some servers put all other files of the branch in it. */
const longestPack = 64 * 1024 * 1024;
const mostLines = 250_000;
/** Of some twenty thousand files in one folder. Each check looks through it. */
const largestTree = 1024 * 1024;

interface Tip {
  ref: string;
  commit: string;
  /** The server sends single files, so the others need not come along. */
  canPick: boolean;
}

interface TreeEntry {
  mode: string;
  name: string;
  id: string;
}

/** From the root to the file's own folder, each with its entries; then git's name of the file. */
interface Way {
  trees: TreeEntry[][];
  mark: string | null;
}

/** Speaks git's own protocol over HTTP: needs neither the git program nor a working copy. */
export function createGitPlace(settings: GitSync, client: WebClient): Place {
  const address = textOf(readWebAddress(settings.remoteUrl));
  const branch = settings.branch.trim();
  const login = `${settings.username.trim()}:${settings.password}`;
  const authorization = `Basic ${Buffer.from(login).toString('base64')}`;
  const pathOf = (name: string) =>
    [...pathParts(settings.dir), ...pathParts(name)].map((part) => Buffer.from(part).toString('latin1'));
  /** The commit last seen, with its trees. */
  let objects = new Map<string, GitObject>();

  async function send(service: string, body?: Buffer): Promise<Buffer> {
    const target = body ? `/${service}` : `/info/refs?service=${service}`;
    const type = body && { 'content-type': `application/x-${service}-request` };
    const answer = await client.send(
      body ? 'POST' : 'GET',
      address + target,
      { authorization, ...type },
      body,
      { largestAnswer: body ? longestPack : longestList },
    );
    if (answer.status !== 200) throw refusal(answer.status);
    return answer.body;
  }

  async function findTip(): Promise<Tip> {
    const lines = await readLines(await send('git-upload-pack'), String);
    if (!lines[0]?.startsWith('# service=git-upload-pack')) {
      throw namedFailure('git_repository_missing');
    }
    const offers = lines[1]?.split('\0')[1]?.trim().split(' ') ?? [];
    const head = offers.find((offer) => offer.startsWith('symref=HEAD:'))?.slice(12);
    const ref = branch ? `refs/heads/${branch}` : head;
    const found = lines.find((text) => ref && text.startsWith(ref, 41) && isEnd(text[41 + ref.length]));
    if (!ref || !found) throw namedFailure('git_branch_missing');
    const canPick = offers.includes('filter') && offers.includes('allow-reachable-sha1-in-want');
    return { ref, commit: found.slice(0, 40), canPick };
  }

  async function download(id: string, ...options: string[]): Promise<Map<string, GitObject>> {
    const wish = `want ${id} side-band-64k ofs-delta no-progress${options.length ? ' filter' : ''}\n`;
    const order = [wish, 'deepen 1\n', ...options, null, 'done\n'];
    const parts = await readLines(await send('git-upload-pack', Buffer.concat(order.map(line))), asTheyAre);
    if (parts.some((part) => part[0] === 3 || part.toString('latin1', 0, 4) === 'ERR ')) {
      throw incomplete('The git server could not send the newest commit.');
    }
    return unpack(Buffer.concat(parts.filter((part) => part[0] === 1).map((part) => part.subarray(1))));
  }

  async function findWay({ commit, canPick }: Tip, path: string[]): Promise<Way> {
    const known = objects.has(commit) && (await follow(commit, path));
    if (known) return known;
    objects = await download(commit, ...(canPick ? ['filter blob:none\n'] : []));
    const way = await follow(commit, path);
    if (!way) throw incomplete('The git server left out a part of the newest commit.');
    return way;
  }

  /** Null when an object on the way isn't here. */
  async function follow(commit: string, path: string[]): Promise<Way | null> {
    let id: string | undefined = objects.get(commit)?.content.toString('latin1', 5, 45);
    const trees: TreeEntry[][] = [];
    for (const name of path) {
      const tree = id && objects.get(id);
      if (id && !tree) return null;
      trees.push(tree ? await readTree(tree.content) : []);
      id = trees.at(-1)?.find((entry) => entry.name === name)?.id;
    }
    return { trees, mark: id ?? null };
  }

  async function read(name: string, knownMark?: string | null): Promise<CloudFile | 'unchanged' | null> {
    const { mark } = await findWay(await findTip(), pathOf(name));
    if (!mark) return null;
    if (mark === knownMark) return 'unchanged';
    const content = (objects.get(mark) ?? (await download(mark)).get(mark))?.content;
    if (!content) throw incomplete('The git server left out the synced file.');
    return { content, mark };
  }

  /** Pushes a commit with the file on top of the branch. Without an expected mark any old one may be there. */
  async function push(name: string, content: Buffer, expectedMark?: string | null): Promise<string> {
    const path = pathOf(name);
    const end = performance.now() + commitPatienceMs;
    for (let wait = 50; ; wait = Math.min(wait * 2, 2000)) {
      const tip = await findTip();
      const { trees, mark } = await findWay(tip, path);
      if (expectedMark !== undefined && mark !== expectedMark) throw versionConflict();
      const fresh = commitOf(tip.commit, path, trees, content);
      // The server changes the branch only if it still stands at the commit that this one follows.
      const commit = objectName(fresh.at(-1) as GitObject);
      const order = `${tip.commit} ${commit} ${tip.ref}\0report-status`;
      const request = Buffer.concat([line(order), line(null), writePack(fresh)]);
      const answer = await readLines(await send('git-receive-pack', request), String);
      if (answer.some((part) => part.trim() === `ok ${tip.ref}`)) {
        for (const object of fresh.slice(1)) objects.set(objectName(object), object);
        return objectName(fresh[0] as GitObject);
      }
      if ((await findTip()).commit === tip.commit || performance.now() > end)
        throw namedFailure('git_upload_refused');
      await sleep(wait * Math.random());
    }
  }

  return {
    read,
    replaceData: (content, expectedMark) => push(dataFile, content, expectedMark),
    write: async (name, content) => void (await push(name, content)),
    close: client.close,
  };
}

/** The file first, then the trees up to the root, and the commit. */
function commitOf(parent: string, path: string[], trees: TreeEntry[][], content: Buffer): GitObject[] {
  const fresh: GitObject[] = [{ type: 'blob', content }];
  for (let depth = path.length - 1; depth >= 0; depth--) {
    const name = path[depth] as string;
    const mode = depth === path.length - 1 ? '100644' : '40000';
    const entry = { mode, name, id: objectName(fresh.at(-1) as GitObject) };
    const others = (trees[depth] ?? []).filter((other) => other.name !== name);
    fresh.push({ type: 'tree', content: writeTree(others, entry) });
  }
  const root = objectName(fresh.at(-1) as GitObject);
  const who = `Velmora <velmora@localhost> ${Math.floor(Date.now() / 1000)} +0000`;
  const text = `tree ${root}\nparent ${parent}\nauthor ${who}\ncommitter ${who}\n\nSync\n`;
  return [...fresh, { type: 'commit', content: Buffer.from(text) }];
}

/** Git sends lines with their length in front; null is the mark between two parts. */
function line(text: string | null): Buffer {
  if (text === null) return Buffer.from('0000');
  return Buffer.from((Buffer.byteLength(text) + 4).toString(16).padStart(4, '0') + text);
}

const incomplete = (message: string) => createFailure(message, { code: 'answer_incomplete' });

/** What may follow the name of a branch. */
const isEnd = (sign: string | undefined): boolean => sign === undefined || sign === '\0' || sign === '\n';

const asTheyAre = (part: Buffer): Buffer => part;

const readLines = <Line>(answer: Buffer, read: (line: Buffer) => Line): Promise<Line[]> =>
  mapInTurns(linesIn(answer), read);

function* linesIn(answer: Buffer): Generator<Buffer> {
  let count = 0;
  for (let at = 0; at < answer.length; ) {
    const length = Number.parseInt(answer.toString('latin1', at, at + 4), 16);
    if (!(length >= 0) || at + length > answer.length || ++count > mostLines) {
      throw namedFailure('answer_incomplete');
    }
    if (length > 4) yield answer.subarray(at + 4, at + length);
    at += Math.max(length, 4);
  }
}

async function readTree(content: Buffer): Promise<TreeEntry[]> {
  if (content.length > largestTree) throw new PackTooLarge();
  return mapInTurns(entriesIn(content), readEntry);
}

function* entriesIn(content: Buffer): Generator<Buffer> {
  for (let at = 0; at < content.length; ) {
    const end = content.indexOf(0, at);
    if (end < 0) throw namedFailure('answer_incomplete');
    yield content.subarray(at, end + 21);
    at = end + 21;
  }
}

/** Names in latin1: they are bytes, and those of other files must stay as they are. */
function readEntry(entry: Buffer): TreeEntry {
  const end = entry.indexOf(0);
  const [mode = '', ...name] = entry.toString('latin1', 0, end).split(' ');
  return { mode, name: name.join(' '), id: entry.toString('hex', end + 1) };
}

/** Git wants folders sorted as if their names ended in a slash. The others are. */
function writeTree(others: TreeEntry[], fresh: TreeEntry): Buffer {
  const key = ({ mode, name }: TreeEntry) => (mode === '40000' ? `${name}/` : name);
  const before = others.findLastIndex((other) => key(other) < key(fresh));
  return Buffer.concat(
    others
      .toSpliced(before + 1, 0, fresh)
      .flatMap(({ mode, name, id }) => [Buffer.from(`${mode} ${name}\0`, 'latin1'), Buffer.from(id, 'hex')]),
  );
}
