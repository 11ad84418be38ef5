import { type BrokerAccount, BrokersAlias, type UserSettings } from '../../../model';
import type { Dice } from '../common/dice';
import { LOT } from '../scenes/brokers';
import { type Choices, drawChanges } from '../scenes/changedSettings';

/** "IOC" is left out: the brokers of these scenes take a moment to fill. */
const choices: Choices = {
  isNetWise: ['0'],
  open_order_type: ['Market Protection', 'Market Limit'],
  quantity_mode: ['1'],
  retryOrder: [0],
  order_action_cooldown: [2],
  exit_all_cooldown: [3],
  hedge_interval: [3, 8],
  initial_move_to: [-2, 1, 5],
  lot_multiplier: [2, 4],
  nifty_hedge_roundoff: [100, 500],
  nifty_interval: [100],
  hedge_on_position_add: [1],
  isLotWisePositions: [1],
  isLotWiseAdd: [1],
  moveToOrginalInterval: [1],
  isSellFirst: [1],
  max_strike: [-2, 0, 2],
  order_slice_lot: [1, 3],
  max_quantity: [4 * LOT, 8 * LOT],
  max_nifty_qty: [8 * LOT],
  max_common_qty: [8 * LOT],
  sell_multiplier: [2],
  buy_multiplier: [2],
  sl_broker: [1],
  predefined_sl: [40],
  is_trailing: [1],
  predefined_target: [70],
  predefined_mtm_sl: [-900_000],
  autoReconcile: [1],
  disable_primary: [1],
  copyDelay: [500],
};

/** A page goes by these from its start, or what he holds would have to change with them. */
const fromStart: (keyof UserSettings)[] = [
  'isPaperMode',
  'isNetWise',
  'hedge_interval',
  'lot_multiplier',
  'nifty_interval',
  'disable_primary',
];
export const countsFromStart = (changes: UserSettings): boolean => fromStart.some((name) => changes[name]);

/** Some of them are for certain brokers, and some get in each other's way. */
export const drawOwn = (dice: Dice, accounts: Partial<BrokerAccount>[]): UserSettings => {
  const changes = drawChanges(dice, choices);
  const primary = accounts[0]!;
  if (changes.sl_broker || changes.isNetWise) primary.brokerName = BrokersAlias.XTS;
  if (changes.sl_broker) changes.predefined_sl = 40;
  if (changes.autoReconcile) Object.assign(changes, { reconcileAfter: 5, disable_primary: 0 });
  // The limits go by what the primary holds.
  if (changes.disable_primary)
    Object.assign(changes, { max_strike: '', max_nifty_qty: 0, max_common_qty: 0 });
  // With it each slice is copied in whole lots of its own.
  primary.isDirectCopy = +(dice.chance(0.2) && !changes.order_slice_lot);
  if (dice.chance(0.3)) accounts[1]!.nifty_multiplier = dice.pick([1, 1.5]);
  return changes;
};
