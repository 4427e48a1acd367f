/** What the fixed rules make of a step. They stand beneath every model: none can talk them round. */
export interface Risk {
  level: RiskLevel;
  /** Addresses that something travels to. The user must have written them himself. */
  addresses: string[];
  /** It starts programs that lie on the host, where the agent may have changed them. */
  startsPrograms: boolean;
}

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
  ...more,
});
