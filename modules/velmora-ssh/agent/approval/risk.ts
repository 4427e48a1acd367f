/** What the fixed rules make of a step. They stand beneath every model: none can talk them round. */
export interface Risk {
  level: RiskLevel;
  /** What the step acts on. */
  targets: string[];
  /** What the user must have written himself, such as an address that data could leave for. Else it is grave. */
  mustBeNamed: string[];
  /** It starts programs that lie on the host, where the agent may have changed them. */
  startsPrograms: boolean;
  /** Files of a command, judged by their names alone. */
  files: TouchedFile[];
}

export interface TouchedFile {
  /** As the command has it, patterns included. */
  path: string;
  folder: string;
  isWritten: boolean;
}

export type RiskLevel =
  /** Shows what anyone may see and changes nothing. */
  | 'reads'
  /** Understood, and the user can take it back. */
  | 'revertible'
  /** Understood: shows a secret, or changes what can't simply be taken back. */
  | 'risky'
  /** Not understood, but plain enough to be recognised in the user's own words. */
  | 'unknown'
  /** Irreversible, able to lock the user out, or hidden from these rules. */
  | 'grave';

const levels: RiskLevel[] = ['reads', 'revertible', 'risky', 'unknown', 'grave'];

export const risk = (level: RiskLevel, targets: string[] = [], mustBeNamed: string[] = []): Risk => ({
  level,
  targets,
  mustBeNamed,
  startsPrograms: level === 'unknown',
  files: [],
});

/** Steps taken together are as bad as the worst of them. */
export function combineRisks(risks: Risk[]): Risk {
  const worst = Math.max(0, ...risks.map(({ level }) => levels.indexOf(level)));
  return {
    level: levels[worst] ?? 'grave',
    targets: risks.flatMap(({ targets }) => targets),
    mustBeNamed: risks.flatMap(({ mustBeNamed }) => mustBeNamed),
    startsPrograms: risks.some(({ startsPrograms }) => startsPrograms),
    files: risks.flatMap(({ files }) => files),
  };
}

/** At least this level. */
export const atLeast = (level: RiskLevel, other: Risk): Risk => combineRisks([risk(level), other]);
