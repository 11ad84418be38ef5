import { enqueueSnackbar } from 'notistack';
import type { OptionType } from '../../../model';
import { STRIKE_TYPES, type StrikeChoice } from '../../records';
import { isValidStrikeValue, strikeFromOffsetLabel } from '../../strikeLabels';
import { findStrikeByPremium } from '../findStrikeByPremium';
import { isKnown, type SelectedContract } from '../selectedContract';
import { CALL_AND_PUT, type EntryStrikes } from './entryLegs';

const fieldOf = (choice: StrikeChoice, type: OptionType) =>
  type === 'CE' ? choice.ceStrike : choice.peStrike;

const findStrike = async (choice: StrikeChoice, type: OptionType, contract: SelectedContract) => {
  const field = fieldOf(choice, type);
  if (!isValidStrikeValue(field) || !isKnown(contract)) return 0;
  if (choice.strikeType === STRIKE_TYPES.OFFSET)
    return strikeFromOffsetLabel(field, contract.atmStrike, contract.interval, type);
  return choice.strikeType === STRIKE_TYPES.STRIKE
    ? Number(field) || 0
    : findStrikeByPremium(field, type, contract);
};

/** The strikes of the call and the put; nothing when a request for a price has failed. */
export const findEntryStrikes = async (
  choice: StrikeChoice,
  contract: SelectedContract,
): Promise<EntryStrikes | undefined> => {
  try {
    return { CE: await findStrike(choice, 'CE', contract), PE: await findStrike(choice, 'PE', contract) };
  } catch (failure) {
    console.error('Error searching the strike by premium:', failure);
    return undefined;
  }
};

export const tellFailedSearch = (title: string): void =>
  void enqueueSnackbar(`${title}: a price could not be fetched to find the strike, no order was placed.`, {
    variant: 'error',
  });

/** Names the legs that were wanted and have no strike. */
export const tellMissingLegs = (title: string, choice: StrikeChoice, strikes: EntryStrikes): void => {
  const missing = CALL_AND_PUT.filter((type) => isValidStrikeValue(fieldOf(choice, type)) && !strikes[type]);
  if (missing.length === 0) return;
  const legs = missing.map((type) => `${type} ${fieldOf(choice, type)}`).join(' and ');
  enqueueSnackbar(`${title}: no strike was found for ${legs}, not placed.`, { variant: 'error' });
};
