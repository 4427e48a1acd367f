import { payloadField } from './payload.ts';

/**
 * A record stands whole in its `payload`, as JSON. The other columns are copies to search and sort by, written in the
 * same statement. Runs at every start.
 */
export const schema = `
CREATE TABLE IF NOT EXISTS hosts (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  address TEXT NOT NULL,
  port INTEGER NOT NULL,
  groupId TEXT NOT NULL DEFAULT '',
  orderIndex INTEGER NOT NULL DEFAULT 0,
  createdAt INTEGER NOT NULL,
  updatedAt INTEGER NOT NULL,
  payload TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_hosts_group_order ON hosts (groupId, orderIndex, createdAt);
CREATE INDEX IF NOT EXISTS idx_hosts_updated ON hosts (updatedAt DESC);
CREATE INDEX IF NOT EXISTS idx_hosts_custom_id ON hosts (lower(${payloadField('customId')}));

CREATE TABLE IF NOT EXISTS host_secrets (
  hostId TEXT PRIMARY KEY NOT NULL REFERENCES hosts (id) ON DELETE CASCADE,
  password TEXT,
  proxyPassword TEXT,
  otpSecret TEXT,
  startupCommand TEXT,
  environment TEXT,
  updatedAt INTEGER NOT NULL
);

CREATE TABLE IF NOT EXISTS network_proxies (
  id TEXT PRIMARY KEY NOT NULL,
  payload TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS credentials (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  username TEXT NOT NULL,
  authType TEXT NOT NULL,
  createdAt INTEGER NOT NULL,
  updatedAt INTEGER NOT NULL,
  payload TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_credentials_name ON credentials (name COLLATE NOCASE);

CREATE TABLE IF NOT EXISTS credential_secrets (
  credentialId TEXT PRIMARY KEY NOT NULL REFERENCES credentials (id) ON DELETE CASCADE,
  password TEXT,
  privateKey TEXT,
  passphrase TEXT,
  updatedAt INTEGER NOT NULL
);

CREATE TABLE IF NOT EXISTS snippets (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  groupId TEXT NOT NULL DEFAULT '',
  orderIndex INTEGER NOT NULL DEFAULT 0,
  createdAt INTEGER NOT NULL,
  updatedAt INTEGER NOT NULL,
  payload TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_snippets_group_order ON snippets (groupId, orderIndex, createdAt);

CREATE TABLE IF NOT EXISTS snippet_groups (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  orderIndex INTEGER NOT NULL DEFAULT 0,
  createdAt INTEGER NOT NULL,
  updatedAt INTEGER NOT NULL,
  payload TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS port_forwards (
  id TEXT PRIMARY KEY NOT NULL,
  updatedAt INTEGER NOT NULL,
  payload TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS terminal_themes (
  id TEXT PRIMARY KEY NOT NULL,
  updatedAt INTEGER NOT NULL,
  payload TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS known_hosts (
  id TEXT PRIMARY KEY NOT NULL,
  host TEXT NOT NULL,
  port INTEGER NOT NULL,
  updatedAt INTEGER NOT NULL,
  payload TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS session_histories (
  id TEXT PRIMARY KEY NOT NULL,
  hostId TEXT NOT NULL DEFAULT '',
  connectedAt INTEGER NOT NULL,
  duration INTEGER NOT NULL DEFAULT 0,
  payload TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_session_histories_connected ON session_histories (connectedAt DESC);

CREATE TABLE IF NOT EXISTS ai_conversations (
  id TEXT PRIMARY KEY NOT NULL,
  scopeType TEXT NOT NULL,
  scopeTargetId TEXT NOT NULL DEFAULT '',
  title TEXT NOT NULL DEFAULT '',
  preview TEXT NOT NULL DEFAULT '',
  agentModel TEXT NOT NULL DEFAULT '',
  createdAt INTEGER NOT NULL,
  updatedAt INTEGER NOT NULL,
  payload TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_ai_conversations_updated ON ai_conversations (updatedAt DESC);

CREATE TABLE IF NOT EXISTS app_kv (
  key TEXT PRIMARY KEY NOT NULL,
  value TEXT NOT NULL
);
`;
