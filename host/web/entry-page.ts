import { createHash } from 'node:crypto';
import { keyName, markName, type PageMark } from '#contract/login-proof.ts';
import { clearLeftovers } from './leftovers.ts';
import { digestSource } from './message-page.ts';
import { tellFailedStart } from './messages.ts';
import { digestOf, type PageFiles } from './page-files.ts';

interface Build {
  /** Names it. */
  digest: string;
  html: string;
  /** Scripts that the page's policy names, besides those of this address. */
  scriptSources: string[];
}

/** The page that starts the app. It names the digest of every script, and nothing else runs in it. */
export class EntryPage {
  /** Null when the page has not been built. */
  readonly build: Promise<Build | null>;

  constructor(files: PageFiles) {
    this.build = files.contents.then(readBuild);
  }

  /** A browser that has just been let in finds its key in it. */
  write({ html, digest }: Build, mark: Omit<PageMark, 'build'>, key?: Buffer): string {
    const metas = [
      [markName, [mark.run, mark.browser, mark.secret, digest].join('.')],
      [keyName, key?.toString('hex')],
    ].map(([name, content]) => (content ? `<meta name="${name}" content="${content}" />` : ''));
    return html.replace('<head>', `<head>${metas.join('')}`);
  }
}

function readBuild(files: ReadonlyMap<string, Buffer>): Build | null {
  const page = files.get('/index.html');
  if (!page) return null;
  const digests = new Map(
    [...files]
      .filter(([path]) => /\.(js|css)$/.test(path))
      .map(([path, content]) => [path, digestOf(content)]),
  );
  const scripts = [...digests].filter(([path]) => path.endsWith('.js'));
  const importMap = JSON.stringify({ integrity: Object.fromEntries(scripts) });
  const html = page
    .toString()
    .replace(/(?:src|href)="([^"]+)"/g, (address, path) =>
      digests.has(path) ? `${address} integrity="${digests.get(path)}"` : address,
    )
    .replace(
      '<head>',
      `<head><script type="importmap">${importMap}</script><script>${clearLeftovers}${tellFailedStart}</script>`,
    );
  const ownScripts = [...html.matchAll(/<script(?: type="importmap")?>(.*?)<\/script>/gs)];
  const scriptSources = ownScripts.map(([, script = '']) => digestSource(script));
  const digest = createHash('sha256').update(html).digest('hex');
  return { digest, html, scriptSources };
}
