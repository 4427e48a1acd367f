import { getCACertificates, setDefaultCACertificates } from 'node:tls';
import { workBeside } from '#modules/velmora-ssh/work-beside.ts';

const worker = new URL('./system-authorities-worker.ts', import.meta.url);
const limits = { timeMs: 10_000, memoryMb: 64 };

let trusted: Promise<void> | undefined;

/**
 * From then on this process trusts all that the user's system does, such as the authority of his own server or of his
 * company's proxy; by itself, Node knows only the public ones. To read them takes a quarter of a second: so it happens
 * beside, and not before somebody needs them.
 */
export const trustSystemAuthorities = (): Promise<void> => {
  trusted ??= addSystemAuthorities().catch((error) =>
    console.error('The authorities that the system trusts can not be read.', error),
  );
  return trusted;
};

async function addSystemAuthorities(): Promise<void> {
  const system = await workBeside<string[]>(worker, null, limits);
  const known = getCACertificates('default');
  const all = new Map(
    [...known, ...system].map((certificate) => [certificate.replace(/\s/g, ''), certificate]),
  );
  // Each one that is set takes time.
  if (all.size > known.length) setDefaultCACertificates([...all.values()]);
}
