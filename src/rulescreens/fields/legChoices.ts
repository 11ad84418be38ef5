import type { OpenOption, OptionType } from '../../model';
import { strikeKeyOf } from '../../rules/page';
import type { Choice } from './ChoiceField';

/** Open positions to choose from: "24500-NIFTY", shown as "24500-CE". */
export const legChoices = (legs: readonly OpenOption[], type: OptionType): Choice<string>[] =>
  legs.map(({ strikePrice, instrumentName }) => [
    strikeKeyOf(strikePrice, instrumentName),
    `${strikePrice}-${type}`,
  ]);
