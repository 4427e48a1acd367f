/** What the fixed rules make of a step. They stand beneath every model: none can talk them round. */
export interface Risk {
  level: RiskLevel;
  /** Addresses that something travels to. The user must have written them himself. */
  addresses: string[];
  /** It starts programs that lie on the host, where the agent may have changed them. */
  startsPrograms: boolean;
  /** Files of a command, judged by their names alone. */
  files: TouchedFile[];
}

export interface TouchedFile {
  /** As the command has it, patterns included. */
  path: string;
  /** Else a "[" or "*" in it is a part of its name. */
  isPattern: boolean;
  folder: string;
  use: FileUse;
  /** With the rights of root, or of another user. */
  isAsRoot: boolean;
}

export type FileUse =
  /** Its content shows; for a folder that of all that lies in it. */
  | 'shown'
  | 'all shown'
  /** Opened, but only its size or kind shows. */
  | 'opened'
  /** Only its name shows. */
  | 'named'
  /** By a program that the rules don't know. */
  | 'unclear'
  /** A project that git tells of. Links in its own folder may lead to other files. */
  | 'project'
  /** A project that git compares with its last state. Its settings may name programs for that. */
  | 'compared'
  /** No file: the command means something else on other systems. */
  | 'linux';

export type RiskLevel =
  /** Shows what anyone who looks after the server may see, and changes nothing. */
  | 'reads'
  /** Changes something, shows what may be secret, or isn't known to these rules. */
  | 'unclear'
  /** Plainly irreversible, able to lock the user out, or hidden from whoever reviews it. */
  | 'grave';

export const risk = (level: RiskLevel, more: Partial<Risk> = {}): Risk => ({
  level,
  addresses: [],
  startsPrograms: false,
  files: [],
  ...more,
});
