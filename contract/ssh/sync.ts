import type { Decision, EngineSyncConfig } from './sync-config.ts';
import type { SyncAssetLogo, SyncConflictItem, SyncData, SyncEnvelope } from './sync-data.ts';

/** Cloud sync as the engine does it: storage services, cipher, and the rules for what to do. */
export interface SyncCalls extends SyncTransportCalls, SyncCipherCalls, SyncRuleCalls {}

/**
 * One call at a time, up to three reads of objects aside. A refused HTTP request rejects with its `status`; an SFTP server
 * that doesn't show the known key gets no login, and its call rejects with code and details of such a `ConnectError`.
 */
export interface SyncTransportCalls {
  /** Resolves when the place can be used: a folder to where it lies for this login. Leaves nothing behind. */
  testSyncProvider(config: EngineSyncConfig): Promise<string | undefined>;
  /**
   * For a place that the user hasn't saved yet. Null only when it is certainly empty: the app then fills it with its own
   * library.
   */
  downloadSyncProviderEnvelope(config: EngineSyncConfig): Promise<FoundEnvelope | null>;
  /** The app only looks whether it is there, and calls `uploadSyncRemote`. */
  uploadSyncProviderEnvelope(config: EngineSyncConfig, envelope: SyncEnvelope): Promise<void>;
  /** Costs one small request while nothing has changed since the previous read. */
  readSyncRemote(
    config: EngineSyncConfig,
    previous: SyncRemoteMark | null,
  ): Promise<SyncRemoteSnapshot | 'unchanged'>;
  /**
   * Readers see the old envelope or the new one, never half of one. With a baseline the call rejects with
   * "version conflict" when the cloud has changed since; one with the mark null means "only if still empty".
   * Resolves to the baseline for the next upload, null where the service doesn't tell it.
   */
  uploadSyncRemote(
    config: EngineSyncConfig,
    envelope: SyncEnvelope,
    baseline: SyncRemoteMark | null,
  ): Promise<SyncRemoteMark | null>;
  readSyncProviderObject(config: EngineSyncConfig, objectKey: string): Promise<SyncObject>;
  /** Replaces the object; makes missing folders. */
  writeSyncProviderObject(config: EngineSyncConfig, objectKey: string, contentBase64: string): Promise<void>;
}

/** By what the engine knows a state of the cloud again. */
export interface SyncRemoteMark {
  /** Null: the place was empty. */
  mark: string | null;
  /** Time of the last full read, milliseconds since 1970. */
  fullCheckedAt: number;
}

export interface SyncRemoteSnapshot extends SyncRemoteMark {
  envelope: FoundEnvelope | null;
}

/** Anybody may have written it: the app checks each field. */
export type FoundEnvelope = Partial<SyncEnvelope>;

export type SyncObject = { exists: true; contentBase64: string } | { exists: false };

/** A wrong password rejects with "invalid sync passphrase", damaged text with "invalid ciphertext". */
export interface SyncCipherCalls {
  /** Text, since that is what gets sealed: the app reads and writes it, also as earlier versions wrote it. */
  encryptSyncData(password: string, data: string): Promise<string>;
  decryptSyncData(password: string, encrypted: string): Promise<string>;
  /** Decrypting gives back exactly the base64 text that went in. */
  encryptSyncAsset(password: string, contentBase64: string): Promise<string>;
  decryptSyncAsset(password: string, encrypted: string): Promise<string>;
  /** A text by which this device can check the password later. */
  newSyncPassphraseCheck(password: string): Promise<string>;
  /** Resolves when the password fits. */
  verifySyncPassphraseCheck(password: string, check: string): Promise<void>;
  /** Forgets every key made from a password. */
  clearSyncKeyCache(): Promise<void>;
}

/** Pure functions: the same input gives the same answer, and nothing is read or sent. */
export interface SyncRuleCalls {
  /** Resolutions are named by the `key` of the conflict. */
  mergeSyncSnapshots(
    past: SyncPast,
    local: SyncData,
    remote: SyncData,
    resolutions: Record<string, 'local' | 'remote'>,
  ): Promise<SyncMerge>;
  planSyncAssetUploads(
    current: SyncAssetLogo[],
    previous: SyncAssetLogo[],
    password: string,
  ): Promise<SyncAssetPlan>;
  /** Resolves when the content is the picture that the record describes. */
  validateSyncAssetLogo(logo: SyncAssetLogo, contentBase64: string): Promise<void>;
}

/** What both sides of a merge come from. */
export interface SyncPast {
  /** Several, where each side has joined others' changes since; none, where nothing is known. */
  snapshots: SyncData[];
  /** What several come from themselves. */
  origin?: SyncData | undefined;
  /** What a user has decided on one side while the other didn't know: it counts as changed there. */
  decided?: Partial<Record<'local' | 'remote', Omit<Decision, 'id'>[]>> | undefined;
}

/** While any conflict is open the list holds all of them, those with a resolution too. */
export type SyncMerge =
  { data: SyncData; decided: Omit<Decision, 'id'>[] } | { conflicts: SyncConflictItem[] };

export interface SyncAssetPlan {
  assets: SyncAssetLogo[];
  /** Objects that have to be written. */
  uploadKeys: string[];
}
