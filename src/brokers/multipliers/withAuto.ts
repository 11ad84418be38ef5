import { enqueueSnackbar } from 'notistack';
import type { AutoMultipliers } from '../../execution';
import type { Typed } from './pieces';

/** The multipliers that an account's margin suggests; 0 where the margin is too small for a lot. */
export interface Multipliers {
  multiplier: number;
  nifty_multiplier: number;
  sensex_multiplier: number;
}

export const multipliersOf = (auto: AutoMultipliers): Multipliers => ({
  multiplier: auto.multiplier,
  nifty_multiplier: auto.niftyMultiplier,
  sensex_multiplier: auto.sensexMultiplier,
});

/** The multipliers by which an account copies. An index with null follows the base. */
export interface CopyMultipliers<Value extends Typed> {
  multiplier: Value;
  nifty_multiplier: Value | null;
  sensex_multiplier: Value | null;
}

/** The present multipliers, replaced by the suggested ones. Where the margins suggest none, the present one stays. */
export const withAuto = <Value extends Typed>(
  present: CopyMultipliers<Value>,
  auto: Multipliers,
): CopyMultipliers<Value | number> => {
  const nifty_multiplier: Value | number | null = auto.nifty_multiplier || present.nifty_multiplier;
  // The suggested base is made for Sensex, so it counts only while Nifty has a multiplier of its own.
  const mayChangeBase = Number(nifty_multiplier) > 0;
  return {
    multiplier: (mayChangeBase && auto.multiplier) || present.multiplier,
    nifty_multiplier,
    sensex_multiplier: auto.sensex_multiplier || present.sensex_multiplier,
  };
};

const names = { multiplier: 'Base', nifty_multiplier: 'Nifty', sensex_multiplier: 'Sensex' } as const;

/** Shows a notice that names the multipliers for which the margins suggest nothing, by the labels of the accounts. */
export const tellWhatStays = (given: readonly (readonly [label: string, auto: Multipliers])[]): void => {
  const lacking = given.flatMap(([label, auto]) => {
    const fields = Object.entries(names).flatMap(([field, name]) =>
      auto[field as keyof Multipliers] > 0 ? [] : name,
    );
    return fields.length > 0 ? `${label} (${fields.join(', ')})` : [];
  });
  if (lacking.length === 0) return;
  const notice = `The margins give no multiplier for ${lacking.join(', ')}: it stays as it was.`;
  enqueueSnackbar(notice, { variant: 'warning' });
};
