import type { ThemeMode, UserSettings } from './records';
import { isOn, isValidValue } from './settingValues';

const onOff = (value: unknown): boolean => isOn(value);

const text = (missing: string) => (value: unknown) => (isValidValue(value) ? String(value) : missing);

const openOrderTypes = ['Market', 'Market Protection', 'Market Limit'] as const;

/** Reads a setting for which 0 means that nothing is set. */
const number =
  <Missing extends number | null>(missing: Missing) =>
  (value: unknown): number | Missing =>
    Number(value) || missing;

/** Reads a setting for which 0 is a choice of the user. */
const numberOrZero =
  <Missing extends number | null>(missing: Missing) =>
  (value: unknown): number | Missing =>
    value === 0 || value === '0' ? 0 : number(missing)(value);

/** Reads a distance. With a minus, a trailing stop loss would move the wrong way, or not at all. */
const distance = (value: unknown): number => Math.abs(number(1)(value));

/** Reads each setting. Null means that there is no limit, no default or no choice. */
const readers = {
  /** On unless the user has switched it off, because the positions of the day lack what was held overnight. */
  isNetWise: (value: unknown) => String(value) !== '0',
  /** Brokers refuse each order that names anything else, and with it every exit. */
  time_in_force: (value: unknown) => (/^ioc$/i.test(String(value)) ? 'IOC' : 'Day'),
  open_order_type: (value: unknown) => openOrderTypes.find((type) => type === value) ?? 'Market',
  limit_price: number(null),
  market_limit_modify_count: number(5),
  /** When on, quantities are rounded up to whole lots. */
  quantity_mode: onOff,
  retryOrder: numberOrZero(2),
  retrySelfTradeOrder: numberOrZero(5),
  order_action_cooldown: number(0),
  exit_all_cooldown: number(0),
  hedge_interval: number(5),
  initial_move_to: number(3),
  lot_multiplier: number(1),
  nifty_default_qty: number(null),
  sensex_default_qty: number(null),
  nifty_hedge_roundoff: number(0),
  sensex_hedge_roundoff: number(0),
  nifty_interval: number(null),
  sensex_interval: number(null),
  bankNifty_interval: number(null),
  is_hedge: onOff,
  hedge_on_position_add: onOff,
  isLotWisePositions: onOff,
  isLotWiseAdd: onOff,
  moveToOrginalInterval: onOff,
  isSellFirst: onOff,
  isPositionWindowBelow: onOff,
  cepeDiff: onOff,
  is_auto_refresh_strangle: onOff,
  auto_refresh_strangle_seconds: (value: unknown) => Math.max(number(5)(value), 5),

  /** Null means no limit, and 0 the ATM strike. */
  max_strike: numberOrZero(null),
  order_slice_lot: number(null),
  max_quantity: number(null),
  max_nifty_qty: number(null),
  max_sensex_qty: number(null),
  max_common_qty: number(null),
  sell_multiplier: number(1),
  buy_multiplier: number(1),
  sl_broker: onOff,
  hide_pnl: onOff,
  predefined_sl: number(null),
  is_trailing: onOff,
  sl_type: text('Points'),
  sl_quantity: text('1 E'),
  predefined_target: number(null),
  target_type: text('Points'),
  target_quantity: text('1 E'),
  trail_sl_start_point: distance,
  trail_sl_amount: distance,
  predefined_mtm_sl: number(null),
  predefined_mtm_target: number(null),
  trail_mtm_start_point: distance,
  trail_mtm_amount: distance,

  autoReconcile: onOff,
  reconcileAfter: number(30),
  autoPendingReconcile: onOff,
  disable_primary: onOff,
  systemNotifications: onOff,

  theme_mode: (value: unknown): ThemeMode => (value === 'dark' ? 'dark' : 'light'),
  isPaperMode: onOff,
  copyDelay: number(0),
  isFullTableScroll: onOff,
} satisfies Partial<Record<keyof UserSettings, (value: unknown) => unknown>>;

/**
 * One of the user's settings as the program acts on it: in one form, whatever form the account service gave it,
 * and with the default when the user has set nothing.
 *
 *     setting(settings, 'hedge_interval')  // 5 when nothing is set
 */
export const setting = <Key extends keyof typeof readers>(
  settings: UserSettings | null | undefined,
  key: Key,
): ReturnType<(typeof readers)[Key]> => readers[key](settings?.[key]) as ReturnType<(typeof readers)[Key]>;

/** What the settings form shows for a setting that is not set. The program acts by the same values. */
export const shownSettings = {
  isNetWise: '1',
  time_in_force: 'Day',
  open_order_type: 'Market',
  quantity_mode: '0',
  initial_move_to: 3,
  nifty_hedge_roundoff: 0,
  sensex_hedge_roundoff: 0,
  nifty_interval: 0,
  sensex_interval: 0,
  bankNifty_interval: 0,
  max_strike: '',
  sl_type: 'Points',
  target_type: 'Points',
} satisfies UserSettings;
