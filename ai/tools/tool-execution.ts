import { compactionFailures, type ToolExecution } from '#contract/ssh/agent-tools.ts';
import { i18n } from '#core/localization/i18n.ts';
import { localeFormat } from '#core/localization/locale-format.ts';
import type { TextKey } from '#core/localization/text-key.ts';
import { readTrimmedText } from '#core/record-reader.ts';

// What there is to read of a run. Its arguments come from a model or an older record, so each may be missing.

interface ToolDetail {
  label: string;
  value: string;
}

const argumentOf = (run: ToolExecution, name: string): unknown =>
  (run.arguments as Record<string, unknown> | undefined)?.[name];

export const textArgument = (run: ToolExecution, name: string): string =>
  readTrimmedText(argumentOf(run, name));

const shellActions = ['open', 'read', 'write', 'close'] as const;

export const shellIOAction = (run: ToolExecution): (typeof shellActions)[number] | undefined =>
  run.name === 'shell_io' ? shellActions.find((action) => action === argumentOf(run, 'action')) : undefined;

export function toolExecutionDisplayName(run: ToolExecution): string {
  const action = shellIOAction(run);
  if (action) return i18n.t(`ai:tools.shellActions.${action}`);
  const name = run.name.trim();
  const key = `ai:tools.names.${name}`;
  if (i18n.has(key)) return i18n.t(key);
  const words = name.split('_').filter(Boolean);
  return words.map((word) => word[0]?.toUpperCase() + word.slice(1)).join(' ') || i18n.t('ai:tools.call');
}

/** What the user has allowed, and nobody waits for any more. To wait for it was a run of its own. */
export const isGoingOn = ({ name, result }: ToolExecution): boolean =>
  result?.isRunning === true && name !== 'terminal_wait';

export function toolExecutionStateLabel(run: ToolExecution): string {
  if (isGoingOn(run)) return i18n.t('ai:tools.states.going_on');
  const action = run.state === 'succeeded' ? shellIOAction(run) : undefined;
  const wasLeft = run.state === 'timed_out' && run.result?.isRunning !== undefined;
  const state = wasLeft ? 'left_running' : run.state;
  return i18n.t(action ? `ai:tools.shellStates.${action}` : `ai:tools.states.${state}`);
}

/** What made a command more than a look: a few words, and mostly what they are about. */
export function touchedInWords(touched: string): string {
  const [words = ''] = /^[a-z]+( [a-z]+)*/.exec(touched) ?? [];
  // "starts sudo" is about a name, too.
  const known = [words, words.replace(/ .*/, '')].find((each) => i18n.has(keyOf(each)));
  return known ? i18n.t(keyOf(known)) + touched.slice(known.length) : touched;
}

const keyOf = (words: string) => `ai:tools.touches.${words.replaceAll(' ', '_')}` as TextKey;

/** The host that it works on. */
export const targetOf = (run: ToolExecution): string =>
  textArgument(run, 'hostName') || textArgument(run, 'hostId');

/** What is typed into a device's shell, with all that can't be seen written out. */
export function shellIOInputPreview(run: ToolExecution): string | undefined {
  const input = argumentOf(run, 'input');
  if (shellIOAction(run) !== 'write' || typeof input !== 'string') return undefined;
  return JSON.stringify(input).slice(1, -1);
}

/** What it does, in the words that matter most. */
export function primaryDetail(run: ToolExecution): ToolDetail | null {
  if (run.name === 'shell_io') return detail('ai:tools.shellInput', shellIOInputPreview(run));
  const [before, after] = ['beforeTokens', 'afterTokens'].map((name) => Number(argumentOf(run, name)));
  if (run.name === 'conversation_compact' && before && after) {
    const value = i18n.t('ai:tools.compactResult', {
      before: compactNumber(before),
      after: compactNumber(after),
    });
    return { label: i18n.t('ai:tools.contextTokens'), value };
  }
  return (
    detail('ai:tools.command', textArgument(run, 'command')) ??
    (run.name === 'search_hosts' ? searchDetail(run) : null) ??
    detail('ai:tools.path', textArgument(run, 'path')) ??
    detail('ai:tools.url', textArgument(run, 'url'))
  );
}

function searchDetail(run: ToolExecution): ToolDetail | null {
  const [keyword, groupId] = [textArgument(run, 'keyword'), textArgument(run, 'groupId')];
  if (keyword && groupId) return detail('ai:tools.searchParameters', `${keyword}  ·  ${groupId}`);
  return detail('ai:tools.searchQuery', keyword) ?? detail('ai:tools.group', groupId);
}

const detail = (label: TextKey, value: string | undefined): ToolDetail | null =>
  value ? { label: i18n.t(label), value } : null;

/** 57K, 1.2K, 850. */
export const compactNumber = (value: number): string => {
  const whole = Math.max(0, Math.round(value));
  return localeFormat.formatNumber(whole, {
    notation: whole < 1000 ? 'standard' : 'compact',
    maximumFractionDigits: whole < 10_000 ? 1 : 0,
  });
};

export interface FileChange {
  before: string;
  after: string;
  existed: boolean;
}

export function fileChange(run: ToolExecution): FileChange | null {
  const { fileDiff } = run;
  if (!fileDiff || (run.name !== 'file_write' && run.name !== 'file_edit')) return null;
  const after = run.name === 'file_edit' ? fileDiff.modifiedContent : argumentOf(run, 'content');
  const { originalContent: before, fileExisted: existed } = fileDiff;
  return { before, after: typeof after === 'string' ? after : '', existed };
}

/** Of a file whose former content isn't known. */
export function writtenContent(run: ToolExecution): string | null {
  const content = argumentOf(run, 'content');
  return run.name === 'file_write' && !run.fileDiff && typeof content === 'string' ? content : null;
}

const compactionTexts: Record<(typeof compactionFailures)[number], TextKey> = {
  'conversation is too short to compact': 'ai:tools.compactErrors.tooShort',
  'AI conversation is busy': 'ai:tools.compactErrors.busy',
  'conversation compaction is not supported by this agent': 'ai:tools.compactErrors.unsupported',
  'ai runtime is unavailable': 'ai:tools.compactErrors.runtimeUnavailable',
  'ai history is unavailable': 'ai:tools.compactErrors.historyUnavailable',
};

const outputLabels: Record<string, TextKey> = {
  terminal_execute: 'ai:tools.outputs.terminal_execute',
  terminal_wait: 'ai:tools.outputs.terminal_execute',
  file_read: 'ai:tools.outputs.file_read',
  search_hosts: 'ai:tools.outputs.hosts',
  command_snippet_read: 'ai:tools.outputs.command_snippet_read',
  web_fetch: 'ai:tools.outputs.web_fetch',
};

export function outputDetail(run: ToolExecution): ToolDetail | null {
  if (!run.result) return null;
  const { output } = run.result;
  if (run.name === 'conversation_compact') {
    const failure = compactionFailures.find((words) => words === output);
    return detail('ai:tools.outputs.default', failure ? i18n.t(compactionTexts[failure]) : output);
  }
  const shell =
    shellIOAction(run) === 'read' ? 'ai:tools.outputs.shell_io' : 'ai:tools.outputs.shellOperation';
  const label = run.name === 'shell_io' ? shell : (outputLabels[run.name] ?? 'ai:tools.outputs.default');
  return { label: i18n.t(label), value: output };
}

/** On one line: where, and what. */
export function toolSummary(run: ToolExecution): string {
  const text = [targetOf(run), primaryDetail(run)?.value].filter(Boolean).join(' · ');
  return text.slice(0, 240).replace(/\s+/g, ' ') || toolExecutionDisplayName(run);
}
