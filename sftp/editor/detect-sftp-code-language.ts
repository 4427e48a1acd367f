import { extensionOf } from '#sftp/entries/previews.ts';

/** Those that the editor can colour. */
export type EditorLanguage = keyof typeof extensions;

const byName: Record<string, EditorLanguage> = {
  '.bash_profile': 'shell',
  '.bashrc': 'shell',
  '.profile': 'shell',
  '.zprofile': 'shell',
  '.zshrc': 'shell',
  'cmakelists.txt': 'cmake',
  dockerfile: 'dockerfile',
  'nginx.conf': 'nginx',
};

const extensions = {
  angular: 'angular',
  clojure: 'clj',
  cmake: 'cmake',
  cpp: 'c cc cpp cxx h hpp',
  css: 'css',
  diff: 'diff',
  dockerfile: 'dockerfile',
  go: 'go',
  groovy: 'groovy',
  html: 'html htm',
  java: 'java',
  javascript: 'cjs js jsonc jsx mjs ts tsx',
  jinja: 'jinja jinja2',
  json: 'json',
  less: 'less',
  lua: 'lua',
  markdown: 'markdown md',
  nginx: 'nginx',
  php: 'php',
  powershell: 'ps1',
  properties: 'cfg conf ini properties',
  python: 'py',
  ruby: 'rb',
  rust: 'rs',
  sass: 'sass scss',
  shell: 'bash sh zsh',
  sql: 'sql',
  swift: 'swift',
  toml: 'toml',
  vue: 'vue',
  wast: 'wast',
  xml: 'plist xml',
  yaml: 'yaml yml',
};

const byExtension = new Map(
  Object.entries(extensions).flatMap(([language, names]) =>
    names.split(' ').map((name) => [name, language as EditorLanguage]),
  ),
);

/** What a file is written in, as far as its name tells. */
export function detectSFTPCodeLanguage(fileName: string): EditorLanguage | null {
  const name = fileName.trim().toLowerCase();
  if (Object.hasOwn(byName, name)) return byName[name] ?? null;
  return byExtension.get(extensionOf(name) || name) ?? null;
}
