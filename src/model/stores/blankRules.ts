import type { InstrumentId, OptionType, PriceRuleRow, Side, TradingSymbol } from '../records';

/** The rows with which the rule forms begin. */

export const initialPriceRule: PriceRuleRow = {
  id: '1',
  ceStrike: '',
  peStrike: '',
  diffType: 'Net',
  upperBound: '0',
  lowerBound: '0',
  difference: '0',
  selectedRollingOption: '1',
  errors: {},
  ceInstrumentId: 0,
  peInstrumentId: 0,
  oldCeStrike: '0',
  oldPeStrike: '0',
  instrumentName: '',
};

/** One row of the churning form. */
export interface ChurningRuleRow {
  id: string;
  orderSide: Side;
  /** "1": `strike` is an offset such as "OTM+2"; else the strike itself. */
  strikeType: string;
  strike: string;
  isDisabled: boolean;
  derivativeType: OptionType;
  tradingSymbol: TradingSymbol;
  instrumentId: InstrumentId;
}

export const initialRule: ChurningRuleRow = {
  id: '1',
  orderSide: 'BUY',
  strikeType: '1',
  strike: 'ATM',
  isDisabled: false,
  derivativeType: 'CE',
  tradingSymbol: '',
  instrumentId: 0,
};
