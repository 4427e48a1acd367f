import { angular } from '@codemirror/lang-angular';
import { cpp } from '@codemirror/lang-cpp';
import { css } from '@codemirror/lang-css';
import { go } from '@codemirror/lang-go';
import { html } from '@codemirror/lang-html';
import { java } from '@codemirror/lang-java';
import { javascript } from '@codemirror/lang-javascript';
import { jinja } from '@codemirror/lang-jinja';
import { json } from '@codemirror/lang-json';
import { less } from '@codemirror/lang-less';
import { markdown } from '@codemirror/lang-markdown';
import { php } from '@codemirror/lang-php';
import { python } from '@codemirror/lang-python';
import { rust } from '@codemirror/lang-rust';
import { sass } from '@codemirror/lang-sass';
import { sql } from '@codemirror/lang-sql';
import { vue } from '@codemirror/lang-vue';
import { wast } from '@codemirror/lang-wast';
import { xml } from '@codemirror/lang-xml';
import { yaml } from '@codemirror/lang-yaml';
import { StreamLanguage, type StreamParser } from '@codemirror/language';
import { clojure } from '@codemirror/legacy-modes/mode/clojure';
import { cmake } from '@codemirror/legacy-modes/mode/cmake';
import { diff } from '@codemirror/legacy-modes/mode/diff';
import { dockerFile } from '@codemirror/legacy-modes/mode/dockerfile';
import { groovy } from '@codemirror/legacy-modes/mode/groovy';
import { lua } from '@codemirror/legacy-modes/mode/lua';
import { nginx } from '@codemirror/legacy-modes/mode/nginx';
import { powerShell } from '@codemirror/legacy-modes/mode/powershell';
import { properties } from '@codemirror/legacy-modes/mode/properties';
import { ruby } from '@codemirror/legacy-modes/mode/ruby';
import { shell } from '@codemirror/legacy-modes/mode/shell';
import { swift } from '@codemirror/legacy-modes/mode/swift';
import { toml } from '@codemirror/legacy-modes/mode/toml';
import type { Extension } from '@codemirror/state';
import type { EditorLanguage } from './editor-protocol.ts';

const simple =
  <State>(parser: StreamParser<State>) =>
  () =>
    StreamLanguage.define(parser);

/** Colours for each language. They are made when a file needs them. */
export const editorLanguages: Record<EditorLanguage, () => Extension> = {
  angular: () => angular(),
  clojure: simple(clojure),
  cmake: simple(cmake),
  cpp: () => cpp(),
  css: () => css(),
  diff: simple(diff),
  dockerfile: simple(dockerFile),
  go: () => go(),
  groovy: simple(groovy),
  html: () => html(),
  java: () => java(),
  javascript: () => javascript({ jsx: true, typescript: true }),
  jinja: () => jinja(),
  json: () => json(),
  less: () => less(),
  lua: simple(lua),
  markdown: () => markdown(),
  nginx: simple(nginx),
  php: () => php(),
  powershell: simple(powerShell),
  properties: simple(properties),
  python: () => python(),
  ruby: simple(ruby),
  rust: () => rust(),
  sass: () => sass(),
  shell: simple(shell),
  sql: () => sql(),
  swift: simple(swift),
  toml: simple(toml),
  vue: () => vue(),
  wast: () => wast(),
  xml: () => xml(),
  yaml: () => yaml(),
};
