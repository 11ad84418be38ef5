import { closeSnackbar, enqueueSnackbar, type SnackbarKey } from 'notistack';
import type { RuleMark } from '../../ruleMark';
import type { SteppingKind } from './ruleSteps';

/** After a reload, or when the ATM strike has moved, prices are missing for a moment. */
const PATIENCE_MS = 10_000;

const blind = new WeakMap<RuleMark, { since: number; notice?: SnackbarKey }>();

/**
 * Has to be called at every pass. `missing` names what the rule needs but has no price, if anything. If that lasts
 * while the rule holds legs, a notice stands until the price is there.
 */
export const watchMissingPrice = <Rule extends { mark: RuleMark; isEntryDone?: boolean }>(
  kind: SteppingKind<Rule>,
  rule: Rule,
  missing: string | undefined,
): void => {
  const known = blind.get(rule.mark);
  if (!missing || !rule.isEntryDone) {
    if (known?.notice !== undefined) closeSnackbar(known.notice);
    blind.delete(rule.mark);
  } else if (!known) {
    blind.set(rule.mark, { since: performance.now() });
  } else if (performance.now() - known.since >= PATIENCE_MS) {
    known.notice ??= enqueueSnackbar(
      `${kind.titleOf(rule)}: ${missing} has no price, its stop loss and target cannot act.`,
      { variant: 'error', persist: true },
    );
  }
};
