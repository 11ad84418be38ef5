import type { ChurningRuleRow } from '../model/page';

/** One leg of a churning, calendar or ratio rule while it is edited. */
export interface PremiumLegDraft extends ChurningRuleRow {
  /** The underlying, for ratio rules. */
  instrumentName?: string;
  /** The `expiry` of the leg's contract. */
  instrumentExpiry?: string;
  /** In units, for calendar rules. */
  qty?: string | number;
  /** For ratio rules. */
  ratio?: string;
  /** Which of the form's two ratio fields the leg follows, also while both hold the same number. */
  ratioOf?: 'ratioA' | 'ratioB';
}
