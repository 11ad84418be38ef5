import type { UserSettings } from '../../../model';
import type { Dice } from './dice';
import { LOT } from './options';

/**
 * The settings that a trader may have changed, to values that he would choose: all that change what is traded, shown or
 * withheld. A judge calls `drawOwnSettings` with dice of its own, and names what it can't judge. A new setting comes
 * last, so that the draws that CI runs stay as they were. Paper trading is left out, because judges have other scenes
 * for it.
 */
const choices = {
  'position filter': () => ({ isNetWise: 0 }),
  'time in force': () => ({ time_in_force: 'IOC' }),
  'order type': ({ pick }) =>
    pick([
      { open_order_type: 'Market Protection', limit_price: 5 },
      { open_order_type: 'Market Limit', market_limit_modify_count: pick([1, 3, 10]) },
    ]),
  rounding: () => ({ quantity_mode: 1 }),
  retries: ({ pick }) => ({ retryOrder: pick([0, 1, 5]), retrySelfTradeOrder: pick([0, 2]) }),
  delays: ({ pick, between }) => ({ order_action_cooldown: pick([1, 3]), exit_all_cooldown: between(2, 10) }),
  hedges: ({ pick }) => ({
    is_hedge: 1,
    hedge_on_position_add: pick([0, 1]),
    hedge_interval: pick([3, 8, 20]),
    nifty_hedge_roundoff: pick([0, 100, 500]),
  }),
  'first move': ({ pick }) => ({ initial_move_to: pick([-2, 1, 5]), moveToOrginalInterval: pick([0, 1]) }),
  'usual quantity': ({ pick }) => ({ lot_multiplier: pick([2, 4]), nifty_default_qty: pick([1, 5]) }),
  'quantity buttons': ({ pick }) => pick([{ isLotWisePositions: 1 }, { isLotWiseAdd: 1 }]),
  'strike interval': () => ({ nifty_interval: 100 }),
  'sales first': () => ({ isSellFirst: 1 }),
  'strike limit': ({ pick }) => ({ max_strike: pick([-5, -2, 0, 2]) }),
  slices: ({ between }) => ({ order_slice_lot: between(1, 3) }),
  'quantity limit': ({ pick, between }) => ({
    [pick(['max_quantity', 'max_nifty_qty', 'max_common_qty'])]: LOT * between(4, 10),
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
    systemNotifications: between(0, 1),
  }),
  'primary without orders': () => ({ disable_primary: 1 }),
  'pause before copies': ({ pick }) => ({ copyDelay: pick([200, 1000]) }),
  'order of the accounts': () => ({ broker_sorting: '[3,2,1]' }),
  'shown instruments': () => ({ instrumentFilter: '{"SENSEX":false}' }),
  'hidden gains': () => ({ hide_pnl: 1 }),
  'fresh strangles': () => ({ is_auto_refresh_strangle: 1, auto_refresh_strangle_seconds: 5 }),
  SENSEX: ({ pick }) => ({
    sensex_interval: pick([200, 500]),
    sensex_hedge_roundoff: pick([0, 500]),
    max_sensex_qty: 200,
    sensex_default_qty: 2,
  }),
} satisfies Record<string, (dice: Dice) => UserSettings>;

/** On a given day most settings are as they were at first. */
const SHARE = 0.11;

/** What a judge can't judge. */
export interface Unjudged {
  /** The trader leaves these as they were. */
  except?: readonly (keyof typeof choices)[];
  /** If the trader changes one of these, he gives it this value. */
  at?: UserSettings;
}

/** Levels that no scene passes, for a judge that knows only the levels it draws itself. */
export const farLevels: UserSettings = {
  predefined_sl: 400,
  sl_type: 'Points',
  predefined_target: 400,
  target_type: 'Points',
  predefined_mtm_sl: -900_000,
  predefined_mtm_target: 900_000,
};

export const drawOwnSettings = (dice: Dice, { except = [], at = {} }: Unjudged = {}): UserSettings => {
  const isLeft = (name: string) => (except as readonly string[]).includes(name);
  const drawn = Object.entries(choices).map(([name, choose]) => {
    const [isChanged, values] = [dice.chance(SHARE), choose(dice)];
    return isChanged && !isLeft(name) ? values : {};
  });
  const settings: UserSettings = Object.assign({}, ...drawn);
  const judged = Object.entries(at).filter(([name]) => name in settings);
  return { ...settings, ...Object.fromEntries(judged) };
};

/** Whether any of the settings counts only at certain brokers, of which XTS is one. */
export const areForXts = ({ isNetWise, time_in_force, sl_broker }: UserSettings): boolean =>
  isNetWise === 0 || time_in_force === 'IOC' || Boolean(sl_broker);
