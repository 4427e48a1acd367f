/*
 * Turns the names of native operations into typed functions that call the module and parse its
 * answer. `ask` does the work: it looks the module up at each call, runs the operation, parses
 * what comes back and, given a label, logs a failure before passing it on. `tell` is the same with
 * the answer left as it is. Because the lookup waits for the call, `sshTools` can be built before
 * the platform is there. The subscriptions at the end use the lookup that may find nothing, and
 * then return a function without effect.
 */
import type { Unlisten } from '#contract/listen.ts';
import type { DockerCalls } from '#contract/ssh/docker.ts';
import type { PortForwardCalls, PortForwardConfig, PortForwardRuntime } from '#contract/ssh/port-forwards.ts';
import type { ProcessCalls } from '#contract/ssh/processes.ts';
import type { SFTPCalls, SFTPTransferProgress } from '#contract/ssh/sftp.ts';
import type { SystemdCalls } from '#contract/ssh/systemd.ts';
import type { TmuxCalls } from '#contract/ssh/tmux.ts';
import {
  parseDockerOverview,
  parsePortForwardInfo,
  parsePortForwardList,
  parseProcessDetail,
  parseProcessOverview,
  parseProcessSignal,
  parseSFTPListResponse,
  parseSystemdAction,
  parseSystemdCommand,
  parseSystemdLogs,
  parseSystemdOverview,
  parseSystemdServiceDetail,
  parseTmuxListResponse,
} from './native-answers.ts';
import { findVelmoraNativeModule, getVelmoraNativeModule } from './native-module.ts';
import { logged } from './ssh-log.ts';

/**
 * Joined so that one operation name gives `ask` and `tell` both the arguments and the answer, and
 * a misspelt name fails to compile.
 */
type ToolCalls = TmuxCalls & ProcessCalls & DockerCalls & SystemdCalls & SFTPCalls & PortForwardCalls;

/** What runs beside the shell of a session. The arguments are the module's own, its session id first. */
export const sshTools = {
  listTmuxSessions: ask('listTmuxSessions', parseTmuxListResponse, 'tmux:list:failed'),
  createTmuxSession: tell('createTmuxSession', 'tmux:create:failed'),
  attachTmuxSession: tell('attachTmuxSession', 'tmux:attach:failed'),
  detachTmuxSession: tell('detachTmuxSession', 'tmux:detach:failed'),
  renameTmuxSession: tell('renameTmuxSession', 'tmux:rename:failed'),
  killTmuxSession: tell('killTmuxSession', 'tmux:kill:failed'),

  getProcessOverview: ask('getProcessOverview', parseProcessOverview, 'processes:overview:failed'),
  getProcessDetail: ask('getProcessDetail', parseProcessDetail, 'processes:detail:failed'),
  signalProcess: ask('signalProcess', parseProcessSignal, 'processes:signal:failed'),

  getDockerOverview: ask('getDockerOverview', parseDockerOverview),
  dockerContainerAction: tell('dockerContainerAction'),
  dockerComposeAction: tell('dockerComposeAction'),
  dockerRemoveResource: tell('dockerRemoveResource'),
  dockerInspectResource: ask('dockerInspectResource', (answer): unknown => JSON.parse(answer)),
  dockerPruneImages: tell('dockerPruneImages'),

  getSystemdOverview: ask('getSystemdOverview', parseSystemdOverview),
  getSystemdServiceDetail: ask('getSystemdServiceDetail', parseSystemdServiceDetail),
  getSystemdServiceLogs: ask('getSystemdServiceLogs', parseSystemdLogs),
  systemdServiceAction: ask('systemdServiceAction', parseSystemdAction),
  getSystemdFollowLogsCommand: ask('getSystemdFollowLogsCommand', parseSystemdCommand),

  listSFTPDirectory: ask('listSFTPDirectory', parseSFTPListResponse, 'sftp:list:failed'),
  updateSFTPPermissions: tell('updateSFTPPermissions'),
  createSFTPDirectory: tell('createSFTPDirectory'),
  renameSFTPPath: tell('renameSFTPPath'),
  removeSFTPPath: tell('removeSFTPPath'),
  readSFTPFile: tell('readSFTPFile'),
  writeSFTPFile: tell('writeSFTPFile'),
  downloadSFTPFileWithProgress: tell('downloadSFTPFileWithProgress'),
  uploadSFTPFileWithProgress: tell('uploadSFTPFileWithProgress'),
  cancelSFTPTransfer: tell('cancelSFTPTransfer'),

  // The module takes the configuration as JSON text. The arrow function also delays reading the
  // constant `startPortForward`, which is declared further down and has no value yet while this
  // object is being built.
  startPortForward: (sessionId: string, config: PortForwardConfig) =>
    startPortForward(sessionId, JSON.stringify(config)),
  stopPortForward: tell('stopPortForward'),
  listPortForwards: ask('listPortForwards', parsePortForwardList),
  stopPortForwardsForSession: tell('stopPortForwardsForSession'),
};

/** Each change brings the whole forward. After "stopped" or "failed" it is gone. */
export const subscribePortForwards = (listener: (forward: PortForwardRuntime) => void): Unlisten =>
  findVelmoraNativeModule()?.listen('onPortForwardEvent', ({ payloadJSON }) =>
    listener(parsePortForwardInfo(payloadJSON)),
  ) ?? nothingToEnd;

/**
 * The event is handed on as it comes, unlike that of a forward, whose payload is JSON text.
 */
export const subscribeTmuxLeft = (listener: (left: { sessionId: string }) => void): Unlisten =>
  findVelmoraNativeModule()?.listen('onTmuxLeft', listener) ?? nothingToEnd;

/**
 * Without a module nothing is attached, not even later, so a caller that was too early has to
 * subscribe again.
 */
export const subscribeSFTPTransfers = (listener: (progress: SFTPTransferProgress) => void): Unlisten =>
  findVelmoraNativeModule()?.listen('onSFTPTransferProgress', listener) ?? nothingToEnd;

/**
 * Shares its parser with the forward events, so the answer to a start and a later change have the
 * same shape.
 */
const startPortForward = ask('startPortForward', parsePortForwardInfo);

/**
 * Lets callers end a subscription without asking whether there ever was one.
 */
const nothingToEnd = () => {};

/** An operation whose answer, if it has one, needs no parsing. */
function tell<Name extends keyof ToolCalls>(name: Name, failure?: string): ToolCalls[Name] {
  // The cast is needed because the compiler can't see that the rebuilt signature equals the one
  // looked up by name.
  return ask(name, (answer) => answer, failure) as ToolCalls[Name];
}

/**
 * The type of `parse` follows from the operation's own answer, so a parser for text can't be
 * paired with an operation that answers with something else.
 */
function ask<Name extends keyof ToolCalls, Content>(
  name: Name,
  parse: (answer: Awaited<ReturnType<ToolCalls[Name]>>) => Content,
  failure?: string,
): (...args: Parameters<ToolCalls[Name]>) => Promise<Content> {
  // Being async, it turns an error thrown by the lookup or the parser into a rejection, just like
  // one from the operation. All three can therefore be logged in one place.
  const call = async (args: Parameters<ToolCalls[Name]>) => {
    // The method is taken off the module and called on its own, so it must not depend on `this`.
    const operation = getVelmoraNativeModule()[name] as (
      ...args: Parameters<ToolCalls[Name]>
    ) => Promise<Awaited<ReturnType<ToolCalls[Name]>>>;
    return parse(await operation(...args));
  };
  // Without a label the error still reaches the caller, but nothing is logged here.
  return (...args) => (failure ? logged(failure, () => call(args)) : call(args));
}
