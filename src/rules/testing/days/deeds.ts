import { fireEvent, screen } from '@testing-library/react';
import { mtmKey } from '../../../execution';
import { atmValuesKey } from '../../../marketdata';
import {
  brokerAccountsKey,
  InstrumentIDs,
  type PositionsStoryRow,
  setting,
  type UserSettings,
  userSettingsKey,
} from '../../../model';
import { initialPriceRule } from '../../../model/page';
import { writeSlTarget } from '../../../orderupdates/page';
import { initialAutoDeltaRule } from '../../../rulescreens/autoDelta/deltaForm';
import { freshRow } from '../../../rulescreens/rolling/rollingRows';
import { buildPositionGridRows } from '../../../trading/positions/positionRows';
import { mtmSlTargetKey } from '../../keys';
import { noteMtm } from '../../mtm/mtmOfToday';
import * as rules from '../../page';
import { AUTO_DELTA_METHODS } from '../../records';
import type { Dice } from '../common/dice';
import { BOUGHT, LOT, SOLD } from '../common/options';
import { pass } from '../common/pageLife';
import { scheduleExit } from '../scheduleExit';
import { pairRuleOf, premiumLegOf, premiumRuleOf } from '../steppingRules';
import type { Hands } from './dashboard';
import type { TraderStop } from './stops';

export interface Desk extends Dice, Hands {
  spot: number;
  atm: number;
  /** Points between the strikes that the trader sees. */
  interval: number;
  positions: PositionsStoryRow[];
  /** One of the open positions. */
  row?: PositionsStoryRow;
  price(symbol: string): number;
  /** Closes a position of any account at its broker, past the program. */
  closeAtBroker(dice: Dice): unknown;
  saveSettings(changes: UserSettings): void;
  /** Has a stop loss judged that the trader has set. Without a value, the stop loss is no longer judged. */
  followStop(stop: TraderStop): void;
}
type Deeds = Record<string, (desk: Desk) => unknown>;

/** How far from the price the settings put the next stop loss, for what another one has left; 0 if they put none. */
export const nextStopLoss = ({
  predefined_sl,
  sl_type = 'Points',
  sl_quantity = '1 E',
}: UserSettings): number => (sl_type === 'Points' && sl_quantity === '1 E' ? Number(predefined_sl ?? 0) : 0);

const setLevel = (
  { cache, followStop }: Desk,
  { tradingSymbol, instrumentId, netQuantity }: PositionsStoryRow,
  { kind = 'sl' as 'sl' | 'target', value = 0, qty = '1 E' },
) => {
  if (value <= 0) return;
  writeSlTarget(cache, kind, instrumentId, { value, qty, isManual: true });
  if (kind !== 'sl') return;
  const settings = cache.getQueryData(userSettingsKey) ?? {};
  const { sl_broker } = settings;
  // A level for a part closes all of a single lot.
  const next = /^1.[24] E$/.test(qty) && Math.abs(netQuantity) > LOT ? nextStopLoss(settings) : 0;
  const isFollowed = !sl_broker && (qty === '1 E' || next > 0);
  followStop({ symbol: tradingSymbol, value: isFollowed ? value : undefined, isSold: netQuantity < 0, next });
};

const actionsOf = (row: PositionsStoryRow) =>
  buildPositionGridRows([row], row.netQuantity < 0 ? 'Sold' : 'Bought', false)[0]!.actions;
const partOf = ({ between }: Desk, row: PositionsStoryRow) =>
  LOT * between(1, Math.abs(row.netQuantity) / LOT);

export const sellStraddle = ({ chain, atm, between }: Desk) => {
  const quantity = LOT * between(1, 4);
  for (const type of ['CE', 'PE'] as const) chain.sell(atm, type, quantity);
  return quantity;
};

/** Trades lot by lot, faster than most of the orders fill. */
const lotByLot = async ({ between }: Dice, lots: number, trade: () => unknown) => {
  for (let count = 1; count <= lots; count++) {
    trade();
    await pass(between(50, 900));
  }
};

/** What a trader does again and again. Each deed returns what the diary says of it. */
export const byHand: Deeds = {
  sell: ({ chain, atm, interval, between, pick }) => {
    const order = [
      atm + interval * between(-1, 1),
      pick(['CE', 'PE'] as const),
      LOT * between(1, 4),
    ] as const;
    chain.sell(...order);
    return [`${SOLD} ${order[1]} ${order[0]}`, order[2]];
  },
  buy: ({ grid, atm, between, pick }) => {
    const order = [`${BOUGHT} ${pick(['CE', 'PE'])} ${atm}`, LOT * between(1, 3)] as const;
    grid.trade('BUY', ...order, 'Buy');
    return order;
  },
  'exit a row': (desk) => {
    const { grid, row, chance } = desk;
    if (!row) return;
    const quantity = chance(0.5) ? Math.abs(row.netQuantity) : partOf(desk, row);
    grid.exit(actionsOf(row), quantity);
    return [row.tradingSymbol, quantity];
  },
  'exit a share': ({ exitAll, pick }) => {
    const exitQty = pick([0.25, 0.5, 0.75]);
    exitAll({ exitQty });
    return exitQty;
  },
  shift: (desk) => {
    const { grid, row, chance } = desk;
    if (!row) return;
    const quantity = chance(0.6) ? Math.abs(row.netQuantity) : partOf(desk, row);
    const target = row.moveAwayTradingSymbol;
    grid.shift({ position: actionsOf(row), direction: 'Away', target, quantity, logContext: {} });
    return [row.tradingSymbol, quantity];
  },
  'stop loss or target': (desk) => {
    const { row, price, between, pick } = desk;
    if (!row) return;
    const kind = pick(['sl', 'sl', 'target'] as const);
    const value =
      price(row.tradingSymbol) + between(3, 20) * (row.netQuantity < 0 === (kind === 'sl') ? 1 : -1);
    const qty = pick(['1 E', '1 E', '1/2 E', '1 Away1']);
    setLevel(desk, row, { kind, value, qty });
    return [row.tradingSymbol, kind, value, qty];
  },
  'close at the broker': (desk) => desk.closeAtBroker(desk),
  'sell lot by lot': async (desk) => {
    const [strike, type, lots] = [desk.atm, desk.pick(['CE', 'PE'] as const), desk.between(2, 5)];
    await lotByLot(desk, lots, () => desk.chain.sell(strike, type, LOT));
    return [strike, type, lots];
  },
  'exit lot by lot': async (desk) => {
    const { grid, row, price, chance, between } = desk;
    if (!row) return;
    const { tradingSymbol, netQuantity } = row;
    const value = price(tradingSymbol) + between(2, 10) * (netQuantity < 0 ? 1 : -1);
    if (chance(0.7)) setLevel(desk, row, { value });
    const lots = between(1, Math.abs(netQuantity) / LOT);
    await lotByLot(desk, lots, () => grid.exit(actionsOf(row), LOT));
    return [tradingSymbol, lots, value];
  },
  /** The price soon reaches such a level, and the settings may give what it leaves the next one. */
  'level for a part': (desk) => {
    const { row, price, between, pick, chain, atm } = desk;
    if (!row) return chain.sell(atm, pick(['CE', 'PE']), LOT * between(2, 5));
    const kind = pick(['sl', 'sl', 'target'] as const);
    const away = between(1, 12) * (row.netQuantity < 0 === (kind === 'sl') ? 1 : -1);
    const [value, qty] = [price(row.tradingSymbol) + away, pick(['1/2 E', '1/4 E'])];
    setLevel(desk, row, { kind, value, qty });
    return [row.tradingSymbol, kind, value, qty];
  },
  'add to a row': (desk) => {
    const { grid, row, cache } = desk;
    if (!row) return;
    const [side, quantity] = [row.netQuantity < 0 ? ('SELL' as const) : ('BUY' as const), partOf(desk, row)];
    const isHedge = setting(cache.getQueryData(userSettingsKey), 'hedge_on_position_add');
    grid.trade(side, row.tradingSymbol, quantity, 'Add', { isHedge });
    return [row.tradingSymbol, quantity];
  },
  'schedule an exit': ({ pick, between }) => scheduleExit(pick([25, 50, 75]), between(1, 4)),
  'change a multiplier': ({ cache, saveAccount, pick }) => {
    const family = cache.getQueryData(brokerAccountsKey)?.data.filter(({ role }) => role !== 'primary');
    if (!family?.length) return;
    const change = { id: pick(family).id, multiplier: pick([0.5, 1, 1.5, 2]) };
    saveAccount(change).catch(() => {});
    return change;
  },
};

const steppingRule = (name: 'calendar' | 'ratio' | 'churning') => (desk: Desk) => {
  const { cache, atm, between, pick, price } = desk;
  const [type, away] = pick([
    ['CE', 300],
    ['PE', -300],
  ] as const);
  const lots = between(1, 3);
  const legOf = (tradingSymbol: string, orderSide: 'BUY' | 'SELL', ratio: number) =>
    premiumLegOf({
      ...{ strikeType: '2', tradingSymbol, instrumentId: 0, orderSide, qty: lots * ratio * LOT },
      ...(name === 'ratio' && { ratio: String(ratio) }),
    });
  const formData = [legOf(`${SOLD} ${type} ${atm}`, 'SELL', name === 'ratio' ? 2 : 1)];
  if (name !== 'churning') formData.push(legOf(`${BOUGHT} ${type} ${atm + away}`, 'BUY', 1));
  const premium = rules.netPremium(formData, (leg) => price(leg.tradingSymbol));
  const step = { calendar: 5, ratio: 14, churning: 8 }[name];
  const levels = {
    entryPrice: premium - 2,
    average: step,
    stopLoss: premium + 3.5 * step,
    target: premium - 2.5 * step,
  };
  const size = { multiplier: name === 'calendar' ? LOT : 1, lotSize: LOT };
  rules.premiumKinds[name].list.add(cache, premiumRuleOf({ formData, ...levels, ...size }));
  return levels;
};

const priceAction = ({ cache, positions, store }: Desk, width: string) => {
  const row = { ...initialPriceRule, selectedRollingOption: '2', upperBound: width, lowerBound: width };
  const saved = rules.addPriceRule(row, { cache, positions, setRows: store.setPriceRules });
  if (saved) store.setPriceRules([saved]);
  return width;
};

/** What a trader sets once. */
export const automatic: Deeds = {
  'rolling rule': ({ cache, chain, atm, interval, spot, chance, between }) => {
    const add = (width: number, kind: object) => {
      const [upperBound, lowerBound] = [String(Math.round(spot + width)), String(Math.round(spot - width))];
      const place = { cache, underlying: 'NIFTY', indexId: InstrumentIDs.NIFTY! };
      rules.addRollingRule({ ...freshRow('NIFTY'), upperBound, lowerBound, ...kind }, place);
      return [width, kind];
    };
    if (chance(0.6)) return add(30, { selectedRollingOption: '3' });
    const added = add(30, { rollingStraddleStrike: `${atm}-NIFTY`, nextInterval: '25' });
    if (chance(0.3)) return added;
    // With its first roll, this straddle meets one of its neighbours.
    const neighbours = [atm - interval, atm + interval].map((strike) => {
      for (const type of ['CE', 'PE'] as const) chain.sell(strike, type, LOT);
      return add(between(40, 150), { rollingStraddleStrike: `${strike}-NIFTY` });
    });
    return [added, ...neighbours];
  },
  'price action': (desk) => priceAction(desk, String(desk.between(15, 30))),
  'auto delta': ({ cache, pick }) => {
    const method = pick([AUTO_DELTA_METHODS.ADDITIONAL_SELL, AUTO_DELTA_METHODS.SHIFTING]);
    const deltas = { fromDelta: '60', toDelta: '0', fromDeltaPE: '-60', toDeltaPE: '0' };
    rules.saveAutoDeltaRule(cache, { ...initialAutoDeltaRule, ...deltas, method, maxCount: '2' });
    return method;
  },
  'MTM limit': ({ cache, accountId, between, pick }) => {
    const value = String(Math.round(cache.getQueryData(mtmKey(accountId))?.data ?? 0) - between(300, 3000));
    const qty = pick(['1', '0.5', '1 S']);
    rules.changeMtmRecord(cache, 'SL', { value, qty, isManual: true });
    return [value, qty];
  },
  calendar: steppingRule('calendar'),
  ratio: steppingRule('ratio'),
  churning: steppingRule('churning'),
  pair: ({ cache }) => {
    const rule = pairRuleOf({ predictedAtm: '130', multiplier: 2 });
    const level = Math.round(rules.computePairDiffValue(rule, cache.getQueryData(atmValuesKey) ?? {}));
    const levels = {
      entryPrice: `${level - 3}`,
      average: '12',
      sl: `${level + 40}`,
      target: `${level - 30}`,
    };
    const positions = rule.positions.map((leg) => ({ ...leg, strike: 'ATM', orderSide: 'SELL' as const }));
    rules.pairRules.add(cache, { ...rule, ...levels, positions });
    return levels;
  },
  /** From now on the family trades alone. */
  'disabled primary': ({ saveSettings }) => saveSettings({ disable_primary: 1 }),
};

/** Closes one option: by hand, or by a stop loss that the price has passed already, and that its next move fires. */
export const closeRow = (desk: Desk) => {
  const { cache, grid, row, price, chance } = desk;
  if (!row) return undefined;
  const passed = price(row.tradingSymbol) * (row.netQuantity < 0 ? 0.7 : 1.3);
  // A stop loss that stands at the broker is limited to its price, and would rest there.
  const isStop = !(chance(0.5) || setting(cache.getQueryData(userSettingsKey), 'sl_broker'));
  if (isStop) setLevel(desk, row, { value: passed });
  // An exit of one lot that is already leaving must not hold up a stop loss.
  if (!isStop) grid.exit(actionsOf(row), Math.abs(row.netQuantity));
  else if (chance(0.5)) grid.exit(actionsOf(row), LOT);
  return row.tradingSymbol;
};

/** Closes half of a sold position by a stop loss that is passed already. The settings give the rest the next one. */
export const closeHalf = (desk: Desk) => {
  const { row, price } = desk;
  if (!row || row.netQuantity > 0) return undefined;
  setLevel(desk, row, { value: price(row.tradingSymbol) * 0.7, qty: '1/2 E' });
  return row.tradingSymbol;
};

/** Each ending leaves the whole book flat. */
export const endings: Deeds = {
  'Exit 100%': () => fireEvent.click(screen.getByText('Exit')),
  'scheduled exit': async () => {
    // No two exits can be scheduled for one minute, and an exit of a moment ago holds the buttons back.
    await pass(6000, () => screen.queryAllByText(/^Exit \d+% at/).length === 0);
    await pass(1500);
    const time = scheduleExit(100, 2);
    if (!screen.queryByText(/^Exit 100% at/)) fireEvent.click(screen.getByText('Exit 100%'));
    await pass(2500);
    return time;
  },
  'timed exit': ({ timedExit }) => void timedExit({ exitQty: 1, logContext: {} }),
  'MTM stop': async ({ cache, accountId, timedExit }) => {
    noteMtm(cache, accountId, 9_000_001);
    rules.changeMtmRecord(cache, 'SL', { value: '9000000', qty: '1', isManual: true });
    const isSpent = () => !cache.getQueryData(mtmSlTargetKey('SL'))?.value;
    await pass(2500, isSpent);
    // An MTM that stands still reaches no limit.
    if (!isSpent()) void timedExit({ exitQty: 1, logContext: {} });
  },
};
