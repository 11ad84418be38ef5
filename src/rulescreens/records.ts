import type { ChurningRuleRow } from '../model/page';

/** One leg of a churning, calendar or ratio rule while it is edited. */
export interface PremiumLegDraft extends ChurningRuleRow {
  /** The underlying; ratio rules. */
  instrumentName?: string;
  /** The `expiry` of the leg's contract. */
  instrumentExpiry?: string;
  /** In units; calendar rules. */
  qty?: string | number;
  /** Ratio rules. */
  ratio?: string;
  /** Which of the form's two numbers that is: the leg follows it, also while both are the same. */
  ratioOf?: 'ratioA' | 'ratioB';
}
