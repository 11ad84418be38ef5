import type { BrokerWisePositions } from '../../execution';
import { indianCurrencyFormatter, readSymbol } from '../../model';
import { summarizePositions, sumNetValues } from '../../rules/page';

export type PositionRow = BrokerWisePositions['positions'][number];

const optionTypeOf = (row: PositionRow): string | undefined =>
  row.derivativeType || readSymbol(row.tradingSymbol).type;

const sum = <Item>(items: readonly Item[], figureOf: (item: Item) => number): number =>
  items.reduce((total, item) => total + (figureOf(item) || 0), 0);

const sold = (rows: readonly PositionRow[]): number => sum(rows, (row) => Math.max(-row.netQuantity, 0));
const bought = (rows: readonly PositionRow[]): number => sum(rows, (row) => Math.max(row.netQuantity, 0));

/** The booked value and the turnover. */
const calculateBrokerAvgPosValue = (rows: readonly PositionRow[]) => {
  const { avgPosValue, turnOverValue } = summarizePositions(rows, () => 0);
  return { avgPosValue, turnOverValue };
};

/** How much more the calls are worth than the puts, in percent of the smaller of the two. */
export const differenceOf = (calls: number, puts: number): number =>
  calls && puts ? ((calls - puts) / Math.min(calls, puts)) * 100 : 0;

export const accountFigures = (account: BrokerWisePositions, rows: readonly PositionRow[]) => {
  const calls = rows.filter((row) => optionTypeOf(row) === 'CE');
  const puts = rows.filter((row) => optionTypeOf(row) === 'PE');
  return {
    mtm: account.mtm?.data ?? 0,
    sold: sold(calls) + sold(puts),
    bought: bought(calls) + bought(puts),
    netCalls: bought(calls) - sold(calls),
    netPuts: bought(puts) - sold(puts),
    ...calculateBrokerAvgPosValue(rows),
  };
};

export type AccountFigures = ReturnType<typeof accountFigures> & ReturnType<typeof sumNetValues>;

/** Sums over all accounts, with the primary. */
export const computeBrokerTotals = (accounts: readonly BrokerWisePositions[], wantsValues: boolean) => {
  const rows = accounts.flatMap(({ positions }) => positions).filter(Boolean);
  const { avgPosValue, turnOverValue } = calculateBrokerAvgPosValue(rows);
  const { netValue, netValueCE, netValuePE } = sumNetValues(wantsValues ? rows : [], (row) => row.ltp);
  return {
    totalMultiplier: sum(accounts, ({ multiplier }) => Number(multiplier)),
    totalSoldQty: sold(rows),
    totalBoughtQty: bought(rows),
    // A sum that lacks an account with open positions would say nothing true of the whole.
    totalMtm: accounts.some(({ mtm, isUnread }) => mtm?.isUnknown && !isUnread)
      ? undefined
      : sum(accounts, ({ mtm }) => mtm?.data ?? 0),
    totalAvgPosValue: avgPosValue,
    totalTurnOverValue: turnOverValue,
    totalPosValueSum: netValue,
    totalPosValueCESum: netValueCE,
    totalPosValuePESum: netValuePE,
    totalPosValueDiff: differenceOf(netValueCE, netValuePE),
  };
};

/** Never "-0.00". */
export const twoDecimals = (value: number): string => (value || 0).toFixed(2).replace(/^-(?=0\.00$)/, '');

/** Never "-0". */
export const grouped = (value: number): string => indianCurrencyFormatter(value).replace(/^-(?=0$)/, '');

export const percentOfMargin = (value: number, { margins }: BrokerWisePositions): string => {
  const total = Number(margins?.total);
  return total ? twoDecimals((value * 100) / total) : '0';
};

export const isPrimary = ({ brokerDetails }: BrokerWisePositions): boolean =>
  brokerDetails?.role === 'primary';

/** The primary trades its own quantity, so without a multiplier it shows 1. A family account with 0 copies nothing. */
export const multiplierText = (account: BrokerWisePositions): string => {
  const { multiplier, nifty_multiplier: nifty = null, sensex_multiplier: sensex = null } = account;
  const base = multiplier || (isPrimary(account) ? 1 : 0);
  return [base, nifty === null ? [] : `N ${nifty}`, sensex === null ? [] : `S ${sensex}`].flat().join(' / ');
};

/** Calls before puts, each from the highest strike down. */
export const inShownOrder = (rows: readonly PositionRow[]): PositionRow[] =>
  rows.toSorted(
    (one, other) =>
      Number(optionTypeOf(other) === 'CE') - Number(optionTypeOf(one) === 'CE') ||
      Number(other.strikePrice) - Number(one.strikePrice),
  );
