// Loaded anew for every page, with what a trader does in it.
import { fireEvent, screen } from '@testing-library/react';
import { forgetUser } from '../../../app/frame/startupLoad';
import { mtmKey } from '../../../execution';
import { useCustomBuy } from '../../../execution/page';
import { stopNaming } from '../../../execution/underway';
import { atmValuesKey } from '../../../marketdata';
import {
  brokerAccountsKey,
  now,
  type OptionType,
  positionsStoryKey,
  type UserSettings,
  userSettingsKey,
} from '../../../model';
import { initialPriceRule, useOrderStoreContext } from '../../../model/page';
import { cancelOrder, clearedSlTarget, readSlTarget, writeSlTarget } from '../../../orderupdates/page';
import { useMtmLimits } from '../../../rulescreens/mtmCard/useMtmLimits';
import { initialMtmMultiplierRule, ruleToStore, withReach } from '../../../rulescreens/mtmRules/ruleDraft';
import { upsertUserSettings } from '../../../shell/account/accountActions';
import { useSingleLegOrders } from '../../../trading/chain/singleLegOrders';
import { MatchPositions } from '../../../trading/positions/MatchPositions';
import type { ShiftDirection } from '../../../trading/positions/positionLegs';
import { buildPositionGridRows } from '../../../trading/positions/positionRows';
import { SelectPercentage } from '../../../trading/positions/SelectPercentage';
import { usePositionOrders } from '../../../trading/positions/usePositionOrders';
import type { TableType } from '../../../trading/records';
import { TimeBasedExitAll } from '../../../trading/timedExit/TimeBasedExitAll';
import { writeSpotLevel } from '../../engines/spotWise';
import { useLegsPage } from '../../engines/steps/legsPage';
import {
  addMtmMultiplierRule,
  addPriceRule,
  changeAtmLevel,
  changeMtmRecord,
  clearMtmLimit,
  pairRules,
  placePairEntryOrders,
  timeBasedEntryRules,
  useExitShare,
  useManualReconcile,
} from '../../page';
import { ROLLING_OPTIONS, type RollingRuleRow } from '../../records';
import type { Address } from '../lives/addresses';
import { hands, Dashboard as LivesDashboard } from '../lives/dashboard';
import { open as openProgram } from '../lives/program';
import { matchAll, PositionRow, pressCell, pressKey, showAccount, tradeAll } from '../presses/grid';
import { pairRuleOf } from '../steppingRules';
import { armAutoDelta, armRolling, type EntryKind, entries } from './armRules';

export { FamilyActions, Home } from '../lives/program';

const useTrades = () => ({
  chain: useSingleLegOrders('Straddle Row'),
  grid: usePositionOrders(),
  buyLeg: useCustomBuy(false).mutate,
  exitShare: useExitShare(),
  legsPage: useLegsPage(),
  reconcile: useManualReconcile().reconcile,
  limits: useMtmLimits(hands.accountId),
  setPriceRules: useOrderStoreContext().setPriceRules,
});
const trades = {} as ReturnType<typeof useTrades>;

const Trades = () => {
  Object.assign(trades, useTrades());
  return null;
};

export const Dashboard = () => (
  <>
    <LivesDashboard />
    <SelectPercentage selectedPositions={[]} actionFilter="ALL" />
    <MatchPositions selectedPositions={[]} />
    <TimeBasedExitAll />
    <PositionRow />
    <Trades />
  </>
);

/** What can close a position, or a part of it, by itself. */
export type LevelKind = 'stop loss' | 'target' | 'spot level' | 'MTM limit' | 'scheduled exit';

const story = () => hands.cache?.getQueryData(positionsStoryKey(hands.accountId))?.data;
const rowOf = (symbol: string) => {
  const row = story()?.find(({ tradingSymbol }) => tradingSymbol === symbol);
  if (!row) throw new Error(`The grid has no ${symbol}`);
  return row;
};
const actionsOf = (symbol: string, tableType: TableType = 'Sold') =>
  buildPositionGridRows([rowOf(symbol)], tableType, false)[0]?.actions;

const tradeInChain = (side: 'buy' | 'sell', symbol: string, units: number) => {
  const [type, strike] = symbol.split(' ').slice(-2) as [OptionType, string];
  trades.chain[side](Number(strike), type, units);
};

/** Returns the level, which the account service has to keep for the next page. Without a value it is taken away. */
const setMtmLimit = (value: number | null, qty: string): number | null => {
  if (value === null) {
    clearMtmLimit(hands.cache, 'SL');
    return null;
  }
  const level = Math.round((hands.cache.getQueryData(mtmKey(hands.accountId))?.data ?? 0) - value);
  changeMtmRecord(hands.cache, 'SL', { value: String(level), qty, isManual: true });
  return level;
};
const setMtmTarget = (gain: number) => {
  const value = Math.round((hands.cache.getQueryData(mtmKey(hands.accountId))?.data ?? 0) + gain);
  changeMtmRecord(hands.cache, 'Target', { value: String(value), qty: '1', isManual: true });
};
/** Writes a level as the cell of a position does. */
const setPositionLevel = (kind: 'sl' | 'target', symbol: string, value: number | null, qty: string) => {
  const { instrumentId } = rowOf(symbol);
  const before = value === null ? clearedSlTarget : readSlTarget(hands.cache, kind, instrumentId);
  writeSlTarget(hands.cache, kind, instrumentId, { ...before, value, qty, isManual: true });
  if (value !== null) stopNaming(hands.cache, ({ tradingSymbol }) => tradingSymbol === symbol);
};
const setSpotLevel = (symbol: string, value: number | null, qty: string) => {
  const { instrumentId } = rowOf(symbol);
  const { syntheticFuturesPrice = 0 } = hands.cache.getQueryData(atmValuesKey)?.NIFTY ?? {};
  const level = { type: 'SL', qty, instrument: 'NIFTY', instrumentId } as const;
  const entry = value === null ? null : { ...level, value: String(syntheticFuturesPrice + value) };
  writeSpotLevel(hands.cache, instrumentId, entry);
};

/** Adds a price rule as its form does, which keeps the row for what is sold later. */
const addRuleForShorts = (values: Partial<typeof initialPriceRule>): void => {
  const setRows = trades.setPriceRules;
  const book = { cache: hands.cache, positions: story() ?? [], setRows };
  const saved = addPriceRule({ ...initialPriceRule, ...values }, book);
  if (saved) setRows([saved]);
};

export const open = (address?: Address) => ({
  ...openProgram(address),
  isLive: () => story() !== undefined,
  signOut: () => forgetUser(hands.cache),
  changeAccount: (id: number, change: object) => hands.saveAccount({ id, ...change }),
  /** Saves settings as their form does. */
  changeSettings: async (changes: UserSettings) =>
    hands.cache.setQueryData(userSettingsKey, await upsertUserSettings(changes)),
  safeExit: (id: number) => {
    const accounts = hands.cache.getQueryData(brokerAccountsKey)!.data;
    void hands.safeExit(accounts.find((each) => each.id === id)!);
  },
  ...{ showAccount, pressKey, pressCell, tradeAll, matchAll },
  sell: (symbol: string, units: number) => tradeInChain('sell', symbol, units),
  buy: (symbol: string, units: number) => tradeInChain('buy', symbol, units),
  /** Closes what is sold, or a part of it. */
  exit: (symbol: string, units: number) => {
    const actions = actionsOf(symbol);
    if (actions) trades.grid.exit(actions, units);
  },
  /** F1 on the row of a position. */
  pressBuy: (symbol: string, units: number) =>
    trades.grid.trade('BUY', symbol, units, 'F1', { held: -rowOf(symbol).netQuantity }),
  /** Buys a leg of the strategy builder, at a price of its own. */
  buyAtLimit: (symbol: string, units: number, limitPrice: number) => {
    const [type, strike] = symbol.split(' ').slice(-2) as [OptionType, string];
    const option = { tradingSymbol: symbol, strikePrice: strike, type };
    trades.buyLeg({ ...option, orderType: 'Limit', limitPrice, exitQty: units });
  },
  /** In the order book of an account. */
  cancel: (id: number, orderId: string) => {
    const accounts = hands.cache.getQueryData(brokerAccountsKey)!.data;
    void cancelOrder(accounts.find((each) => each.id === id)!, orderId, 'trader');
  },
  move: (symbol: string, direction: ShiftDirection, quantity: number) => {
    const row = rowOf(symbol);
    const position = actionsOf(symbol, row.netQuantity < 0 ? 'Sold' : 'Bought')!;
    const target = direction === 'Away' ? row.moveAwayTradingSymbol : row.closeAwayTradingSymbol;
    trades.grid.shift({ position, direction, target, quantity, logContext: {} });
  },
  /** Sells as many units of a NIFTY put as of a SENSEX call, by a rule. */
  sellPair: (units: number) => {
    const legs = pairRuleOf().positions.map((leg) => ({
      ...leg,
      ...{ strike: 'ATM', orderSide: 'SELL' as const, quantity: units },
    }));
    const rule = pairRuleOf({ positions: legs, avgQty: '', bookProfit: false });
    pairRules.add(hands.cache, rule);
    void placePairEntryOrders(trades.legsPage, rule);
  },
  /** A price action moves whatever is sold by then to the next strike, once its price has changed by `width`. */
  addPriceAction: (width: number) =>
    addRuleForShorts({ selectedRollingOption: '2', upperBound: String(width), lowerBound: String(width) }),
  /** A range check moves what is sold once the ATM strike has come as near as `from`. */
  addRangeCheck: (from: string, to: string) => addRuleForShorts({ selectedRollingOption: '4', from, to }),
  /** A price check moves a sold call to a strike that costs less, once its price has come to the level. */
  addPriceCheck: (level: number) =>
    addRuleForShorts({ selectedRollingOption: '1', upperBound: String(level), lowerBound: '9000' }),
  addRollingRule: (row: Partial<RollingRuleRow>, width: number) => armRolling(hands.cache, row, { width }),
  /** The straddle of a strike rolls by 50 points once the index is `width` points away from it. */
  addStraddleRule: (strike: number, width: number) =>
    armRolling(hands.cache, { rollingStraddleStrike: `${strike}-NIFTY` }, { strike, width }),
  /** All calls, sold and bought, roll by 50 points once the index is `width` points away from a strike. */
  rollCallsAt: (strike: number, width: number) => {
    const row = {
      selectedRollingOption: ROLLING_OPTIONS.ALL,
      derivativeType: 'CE',
      transType: 'All',
    } as const;
    armRolling(hands.cache, row, { strike, width });
  },
  addAutoDelta: (percent: number, units: number) => armAutoDelta(hands.cache, percent, units),
  /** Adds a rule that sells another straddle, once that costs `away` more than now. Returns the level. */
  addEntry: (kind: EntryKind, away: number, units: number) => {
    const premium = hands.atmPremium();
    const level = Math.round(premium + away);
    entries[kind]({ cache: hands.cache, units, premium, level });
    return level;
  },
  /** In the fields of the MTM card. */
  setMtmLevel: (kind: 'SL' | 'Target', value: number) => trades.limits.saveLevel(kind, String(value)),
  trailMtm: () => trades.limits.toggleTrailing(),
  /** Adds a rule that exits a family account once the MTM of the primary reaches the level. */
  addMtmExit: (id: number, level: number) => {
    const { data = 0 } = hands.cache.getQueryData(mtmKey(hands.accountId)) ?? {};
    const rule = { ...initialMtmMultiplierRule, reachType: 'MTM', actionType: 'EXIT_ALL' } as const;
    const account = { secondaryBrokerId: id, secondaryBrokerName: `FAMILY${id - 1}` };
    addMtmMultiplierRule(hands.cache, ruleToStore(withReach({ ...rule, ...account }, String(level)), data));
  },
  /** Sets a limit on what both options at the money cost together. Returns the level. */
  setAtmLimit: (kind: 'SL' | 'Target', away: number) => {
    const value = Math.round(hands.atmPremium() + away);
    changeAtmLevel(hands.cache, kind, { value: String(value), qty: 'E 1' });
    return value;
  },
  sellAt: (time: string, units: number) =>
    timeBasedEntryRules.add(hands.cache, {
      ...{ id: '1', strikeType: '1', orderSide: 'SELL', ceStrike: 'ATM', peStrike: 'ATM' },
      ...{ qty: units, time, addedAt: now() },
    }),
  reconcile: () => trades.reconcile(),
  exitAll: () => fireEvent.click(screen.getByText('Exit')),
  exitShare: (exitQty: number) => void trades.exitShare({ exitQty, logContext: {} }),
  setMtmTarget,
  /**
   * The value is a price of the option, points of the index above its present value, or the loss from now on. `qty`
   * says in the words of the level's cell what it closes.
   */
  setLevel: (
    kind: Exclude<LevelKind, 'scheduled exit'>,
    symbol: string,
    value: number | null,
    qty: string,
  ) => {
    if (kind === 'MTM limit') return setMtmLimit(value, qty);
    if (kind === 'spot level') return setSpotLevel(symbol, value, qty);
    setPositionLevel(kind === 'target' ? kind : 'sl', symbol, value, qty);
  },
});
