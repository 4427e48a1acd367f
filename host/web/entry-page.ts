import { createHash } from 'node:crypto';
import { readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { keyName, markName, type PageMark } from '#contract/login-proof.ts';
import { clearLeftovers } from './leftovers.ts';
import { digestSource } from './message-page.ts';

interface Build {
  builtAt: number;
  /** Names it. */
  digest: string;
  html: string;
  /** Scripts that the page's policy names, besides those of this address. */
  scriptSources: string[];
}

/** The page that starts the app. It names the digest of every script, and nothing else runs in it. */
export class EntryPage {
  private readonly folder: string;
  private last: Build | null = null;

  constructor(pageFolder: string) {
    this.folder = pageFolder;
  }

  /** Null when the page has not been built. */
  async build(): Promise<Build | null> {
    const facts = await stat(join(this.folder, 'index.html')).catch(() => null);
    if (!facts) return null;
    if (this.last?.builtAt !== facts.mtimeMs) this.last = { builtAt: facts.mtimeMs, ...(await this.read()) };
    return this.last;
  }

  /** A browser that has just been let in finds its key in it. */
  write({ html, digest }: Build, mark: Omit<PageMark, 'build'>, key?: Buffer): string {
    const metas = [
      [markName, [mark.run, mark.browser, mark.secret, digest].join('.')],
      [keyName, key?.toString('hex')],
    ].map(([name, content]) => (content ? `<meta name="${name}" content="${content}" />` : ''));
    return html.replace('<head>', `<head>${metas.join('')}`);
  }

  private async read(): Promise<Omit<Build, 'builtAt'>> {
    const names = await readdir(this.folder, { recursive: true });
    const paths = names.map((name) => `/${name.replaceAll('\\', '/')}`);
    const digests = new Map(
      await Promise.all(
        paths
          .filter((path) => /\.(js|css)$/.test(path))
          .map(async (path) => [path, digestOf(await readFile(join(this.folder, path)))] as const),
      ),
    );
    const scripts = [...digests].filter(([path]) => path.endsWith('.js'));
    const importMap = JSON.stringify({ integrity: Object.fromEntries(scripts) });
    const html = (await readFile(join(this.folder, 'index.html'), 'utf8'))
      .replace(/(?:src|href)="([^"]+)"/g, (address, path) =>
        digests.has(path) ? `${address} integrity="${digests.get(path)}"` : address,
      )
      .replace(
        '<head>',
        `<head><script type="importmap">${importMap}</script><script>${clearLeftovers}</script>`,
      );
    const ownScripts = [...html.matchAll(/<script(?: type="importmap")?>(.*?)<\/script>/gs)];
    const scriptSources = ownScripts.map(([, script = '']) => digestSource(script));
    const digest = createHash('sha256').update(html).digest('hex');
    return { digest, html, scriptSources };
  }
}

const digestOf = (content: Buffer): string =>
  `sha256-${createHash('sha256').update(content).digest('base64')}`;
