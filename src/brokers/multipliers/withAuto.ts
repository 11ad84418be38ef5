import { enqueueSnackbar } from 'notistack';
import type { AutoMultipliers } from '../../execution';
import type { Typed } from './pieces';

/** What the margins give an account; 0 where it is too small for a lot. */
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

/** What an account copies by. An index that has null follows the base. */
export interface CopyMultipliers<Value extends Typed> {
  multiplier: Value;
  nifty_multiplier: Value | null;
  sensex_multiplier: Value | null;
}

/** The multipliers with those that the margins give. Where they give none, what applies stays. */
export const withAuto = <Value extends Typed>(
  present: CopyMultipliers<Value>,
  auto: Multipliers,
): CopyMultipliers<Value | number> => {
  const nifty_multiplier: Value | number | null = auto.nifty_multiplier || present.nifty_multiplier;
  // The base that the margins give is made for Sensex: Nifty must not follow it there.
  const mayChangeBase = Number(nifty_multiplier) > 0;
  return {
    multiplier: (mayChangeBase && auto.multiplier) || present.multiplier,
    nifty_multiplier,
    sensex_multiplier: auto.sensex_multiplier || present.sensex_multiplier,
  };
};

const names = { multiplier: 'Base', nifty_multiplier: 'Nifty', sensex_multiplier: 'Sensex' } as const;

/** Names what the margins give nothing for, by the labels of the accounts. */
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
