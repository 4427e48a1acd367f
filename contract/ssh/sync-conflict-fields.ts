// What the user sees of two versions between which he has to choose. A field that isn't named here shows no value: it
// may be a secret of a later version.

/** They tell which record it is, so they show also where both sides agree. */
export const namingFields = [
  'name',
  'customId',
  'address',
  'port',
  'username',
  'protocol',
  'path',
  'label',
  'type',
] as const;

/** They show where both sides differ. */
export const comparedFields = [
  'remark',
  'content',
  'groupId',
  'parentId',
  'authMode',
  'credentialId',
  'connectMode',
  'proxyId',
  'jumpHostIds',
  'environment',
  'startupCommand',
  'sftpDefaultDirectory',
  'sftpShowHiddenFilesMode',
  'aiCommandPolicy',
  'encoding',
  'backspaceMode',
  'connectTimeout',
  'sshKeepAlive',
  'restrictedShell',
  'otpEnabled',
  'otpPrompt',
  'serialPort',
  'serialBaudRate',
  'hostId',
  'listenHost',
  'localPort',
  'remoteHost',
  'remotePort',
  'proxyProtocol',
] as const;

/** Their values are shown nowhere, only that they differ or would be lost. */
export const secretFields = [
  'password',
  'privateKey',
  'passphrase',
  'otpSecret',
  'proxyPassword',
  'apiKey',
  'apiToken',
  'basicAuthPassword',
  'mtlsP12Data',
  'mtlsP12Password',
  'upstreamProxyPassword',
] as const;

/** Settings are named by their path. */
export const comparedSettings = [
  'appearance.language',
  'privacy.telemetryEnabled',
  'terminal.darkThemeId',
  'terminal.scrollback',
  'terminal.cursorStyle',
  'terminal.cursorBlink',
  'terminal.showLatency',
  'terminal.autoReconnect',
  'terminal.autoDetectOS',
  'terminal.maxSessionHistories',
  'terminal.keywordHighlight.enabled',
  'terminal.keywordHighlight.rules',
  'ai.enabled',
  'ai.displayLevel',
  'ai.maxIterations',
  'ai.confirmMode',
  'ai.approvalReviewModel',
  'ai.approvalReviewTimeoutSecs',
  'ai.recentOutputLines',
  'ai.commandTimeoutSecs',
  'ai.includeHostRemark',
  'ai.customSystemPrompt',
  'ai.builtin.activeProfileId',
  'ai.builtin.profiles',
  'zorvane.profiles',
] as const;

/** `usedBy`: what one side has begun to use a host for that the other has deleted. */
export type SyncConflictField =
  | 'usedBy'
  | (typeof namingFields)[number]
  | (typeof comparedFields)[number]
  | (typeof comparedSettings)[number];
