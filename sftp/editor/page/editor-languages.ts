import { StreamLanguage, type StreamParser } from '@codemirror/language';
import type { Extension } from '@codemirror/state';
import type { EditorLanguage } from '#sftp/editor/detect-sftp-code-language.ts';

/** Colours for each language. All stand in the page's one script, but only what a file needs is run. */
export const editorLanguages: Record<EditorLanguage, () => Promise<Extension>> = {
  angular: async () => (await import('@codemirror/lang-angular')).angular(),
  clojure: async () => simple((await import('@codemirror/legacy-modes/mode/clojure')).clojure),
  cmake: async () => simple((await import('@codemirror/legacy-modes/mode/cmake')).cmake),
  cpp: async () => (await import('@codemirror/lang-cpp')).cpp(),
  css: async () => (await import('@codemirror/lang-css')).css(),
  diff: async () => simple((await import('@codemirror/legacy-modes/mode/diff')).diff),
  dockerfile: async () => simple((await import('@codemirror/legacy-modes/mode/dockerfile')).dockerFile),
  go: async () => (await import('@codemirror/lang-go')).go(),
  groovy: async () => simple((await import('@codemirror/legacy-modes/mode/groovy')).groovy),
  html: async () => (await import('@codemirror/lang-html')).html(),
  java: async () => (await import('@codemirror/lang-java')).java(),
  javascript: async () =>
    (await import('@codemirror/lang-javascript')).javascript({ jsx: true, typescript: true }),
  jinja: async () => (await import('@codemirror/lang-jinja')).jinja(),
  json: async () => (await import('@codemirror/lang-json')).json(),
  less: async () => (await import('@codemirror/lang-less')).less(),
  lua: async () => simple((await import('@codemirror/legacy-modes/mode/lua')).lua),
  markdown: async () => (await import('@codemirror/lang-markdown')).markdown(),
  nginx: async () => simple((await import('@codemirror/legacy-modes/mode/nginx')).nginx),
  php: async () => (await import('@codemirror/lang-php')).php(),
  powershell: async () => simple((await import('@codemirror/legacy-modes/mode/powershell')).powerShell),
  properties: async () => simple((await import('@codemirror/legacy-modes/mode/properties')).properties),
  python: async () => (await import('@codemirror/lang-python')).python(),
  ruby: async () => simple((await import('@codemirror/legacy-modes/mode/ruby')).ruby),
  rust: async () => (await import('@codemirror/lang-rust')).rust(),
  sass: async () => (await import('@codemirror/lang-sass')).sass(),
  shell: async () => simple((await import('@codemirror/legacy-modes/mode/shell')).shell),
  sql: async () => (await import('@codemirror/lang-sql')).sql(),
  swift: async () => simple((await import('@codemirror/legacy-modes/mode/swift')).swift),
  toml: async () => simple((await import('@codemirror/legacy-modes/mode/toml')).toml),
  vue: async () => (await import('@codemirror/lang-vue')).vue(),
  wast: async () => (await import('@codemirror/lang-wast')).wast(),
  xml: async () => (await import('@codemirror/lang-xml')).xml(),
  yaml: async () => (await import('@codemirror/lang-yaml')).yaml(),
};

const simple = <State>(parser: StreamParser<State>): Extension => StreamLanguage.define(parser);
