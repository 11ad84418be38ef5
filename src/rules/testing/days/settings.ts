import type { UserSettings } from '../../../model';
import type { Dice } from '../common/dice';
import { LOT } from './deeds';

/** What a trader changes in the settings form, as he would choose it. He leaves the rest as it was. */
const choices: Record<string, (dice: Dice) => UserSettings> = {
  'position filter': () => ({ isNetWise: 0 }),
  'time in force': () => ({ time_in_force: 'IOC' }),
  'order type': ({ pick }) =>
    pick([
      { open_order_type: 'Market Protection', limit_price: 5 },
      { open_order_type: 'Market Limit', market_limit_modify_count: pick([1, 3, 10]) },
    ]),
  rounding: () => ({ quantity_mode: 1 }),
  retries: ({ pick }) => ({ retryOrder: pick([0, 1, 5]), retrySelfTradeOrder: pick([0, 2]) }),
  delays: ({ pick, between }) => ({
    order_action_cooldown: pick([1, 3]),
    exit_all_cooldown: between(2, 10),
  }),
  /** A thousand points away. */
  hedges: ({ pick }) => ({
    is_hedge: 1,
    hedge_on_position_add: 1,
    hedge_interval: 20,
    nifty_hedge_roundoff: pick([0, 100, 500]),
  }),
  'strike interval': () => ({ nifty_interval: 100 }),
  'sales first': () => ({ isSellFirst: 1 }),
  'strike limit': ({ pick }) => ({ max_strike: pick([-10, -5, -3]) }),
  slices: ({ between }) => ({ order_slice_lot: between(1, 3) }),
  'quantity limit': ({ pick, between }) => ({
    [pick(['max_nifty_qty', 'max_common_qty'])]: LOT * between(4, 10),
  }),
  multipliers: ({ pick }) => pick([{ sell_multiplier: 2 }, { buy_multiplier: 2 }, { sell_multiplier: 3 }]),
  'stop loss': ({ pick, between, chance }) => ({
    ...pick([
      { predefined_sl: between(8, 30) },
      { predefined_sl: pick([10, 20, 30]), sl_type: 'Percentage' },
    ]),
    sl_quantity: pick(['1 E', '1/2 E', '1 Away1', '1/2 Away2']),
    ...(chance(0.5) && { is_trailing: 1, trail_sl_start_point: between(1, 5), trail_sl_amount: 1 }),
  }),
  'stops at the broker': ({ between }) => ({ sl_broker: 1, predefined_sl: between(15, 40) }),
  target: ({ pick, between }) => ({
    ...pick([
      { predefined_target: between(8, 30) },
      { predefined_target: pick([10, 20]), target_type: 'Percentage' },
    ]),
    target_quantity: pick(['1 E', '1/2 E', '1 Close1']),
  }),
  'MTM limits': ({ between, chance }) => ({
    predefined_mtm_sl: -1000 * between(2, 10),
    predefined_mtm_target: 1000 * between(2, 10),
    ...(chance(0.5) && { trail_mtm_start_point: 500, trail_mtm_amount: 250 }),
  }),
  reconciles: ({ between }) => ({
    autoReconcile: 1,
    reconcileAfter: between(5, 12),
    autoPendingReconcile: between(0, 1),
  }),
};

/** How many units of one option he lets the primary hold. */
export const mostOfOne = ({ max_nifty_qty, max_common_qty }: UserSettings): number =>
  Number(max_nifty_qty) || Number(max_common_qty) || Number.POSITIVE_INFINITY;

export const drawOwnSettings = (dice: Dice): UserSettings => {
  const names = Object.keys(choices);
  const changed = new Set(Array.from({ length: 3 }, () => dice.pick(names)));
  const settings: UserSettings = Object.assign({}, ...[...changed].map((name) => choices[name]!(dice)));
  return settings.is_hedge && settings.nifty_interval ? { ...settings, hedge_interval: 10 } : settings;
};
