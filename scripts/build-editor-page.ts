import { createHash } from 'node:crypto';
import { build, type Plugin } from 'vite';

/** The editor's page is one file: its frame may load nothing, and runs the one script that the page names. */
export const buildEditorPage = (): Plugin => ({
  name: 'editor-page',
  apply: 'build',
  async generateBundle() {
    this.emitFile({ type: 'asset', fileName: 'editor.html', source: pageAround(await bundleScript()) });
  },
});

async function bundleScript(): Promise<string> {
  const built = await build({
    configFile: false,
    publicDir: false,
    logLevel: 'warn',
    build: {
      write: false,
      target: 'es2023',
      rolldownOptions: {
        input: `${import.meta.dirname}/../sftp/editor/page/editor-page.ts`,
        output: { codeSplitting: false },
      },
    },
  });
  const [script] = 'output' in built ? built.output : [];
  if (!script) throw new Error("The editor's page has no script.");
  // A text that ends a script would end this one.
  return script.code.replaceAll('</script', '<\\/script');
}

function pageAround(script: string): string {
  const hash = createHash('sha256').update(script).digest('base64');
  return `<!doctype html>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1, maximum-scale=1">
<meta http-equiv="content-security-policy" content="default-src 'none'; script-src 'sha256-${hash}'; style-src 'unsafe-inline'">
<title>Editor</title>
<style>html, body { height: 100%; margin: 0; overflow: hidden; overscroll-behavior: none; }</style>
<body><script type="module">${script}</script>
`;
}
