import type { BrokerAccount } from '../records';

/** A switch is written as 1 or 0. Read it with `setting`, because the account service may answer it as text. */
export type SettingSwitch = number | string | boolean;

/** A number, a number as text, or the empty text of an emptied field. Read it with `setting`. */
export type SettingNumber = number | string;

/** A share of the position, a blank and what happens to it: "1 E", "1/2 Away1". */
export type SettingQuantityCode = string;

interface SettingValues {
  // General
  /** "1" counts positions over the whole life of the contract, "0" only those of the day. */
  isNetWise: SettingSwitch;
  time_in_force: string;
  open_order_type: string;
  /** Percent around the last price within which a protected market order may fill. */
  limit_price: SettingNumber;
  /** How often an open market-limit order is priced again before it is cancelled. */
  market_limit_modify_count: SettingNumber;
  /** "1": computed quantities go up to whole lots, "0": down. */
  quantity_mode: SettingSwitch;
  retryOrder: SettingNumber;
  retrySelfTradeOrder: SettingNumber;
  /** Seconds. */
  order_action_cooldown: SettingNumber;
  /** Seconds. */
  exit_all_cooldown: SettingNumber;
  /** Strikes between a sold option and its hedge. */
  hedge_interval: SettingNumber;
  /** In strikes; a positive number leads out of the money. */
  initial_move_to: SettingNumber;
  lot_multiplier: SettingNumber;
  nifty_default_qty: SettingNumber;
  sensex_default_qty: SettingNumber;
  nifty_hedge_roundoff: SettingNumber;
  sensex_hedge_roundoff: SettingNumber;
  /** Points between two strikes. */
  nifty_interval: SettingNumber;
  sensex_interval: SettingNumber;
  bankNifty_interval: SettingNumber;
  is_hedge: SettingSwitch;
  hedge_on_position_add: SettingSwitch;
  isLotWisePositions: SettingSwitch;
  isLotWiseAdd: SettingSwitch;
  moveToOrginalInterval: SettingSwitch;
  isSellFirst: SettingSwitch;
  isPositionWindowBelow: SettingSwitch;
  cepeDiff: SettingSwitch;
  is_auto_refresh_strangle: SettingSwitch;
  auto_refresh_strangle_seconds: SettingNumber;

  // Risk
  /** In strikes from the ATM strike; a negative number leads into the money, 0 is the ATM strike, "" means no limit. */
  max_strike: SettingNumber;
  order_slice_lot: SettingNumber;
  max_quantity: SettingNumber;
  max_nifty_qty: SettingNumber;
  max_sensex_qty: SettingNumber;
  max_common_qty: SettingNumber;
  sell_multiplier: SettingNumber;
  buy_multiplier: SettingNumber;
  sl_broker: SettingSwitch;
  hide_pnl: SettingSwitch;
  predefined_sl: SettingNumber;
  is_trailing: SettingSwitch;
  sl_type: string;
  sl_quantity: SettingQuantityCode;
  predefined_target: SettingNumber;
  target_type: string;
  target_quantity: SettingQuantityCode;
  trail_sl_start_point: SettingNumber;
  trail_sl_amount: SettingNumber;
  /** Rupees, signed. */
  predefined_mtm_sl: SettingNumber;
  predefined_mtm_target: SettingNumber;
  trail_mtm_start_point: SettingNumber;
  trail_mtm_amount: SettingNumber;

  // Family accounts
  autoReconcile: SettingSwitch;
  /** Seconds. */
  reconcileAfter: SettingNumber;
  autoPendingReconcile: SettingSwitch;
  disable_primary: SettingSwitch;
  systemNotifications: SettingSwitch;

  // Written outside the settings form
  theme_mode: string;
  isPaperMode: SettingSwitch;
  /** JSON text: account ids in the order in which they are served. */
  broker_sorting: string;
  /** JSON text: the columns of the positions grids. */
  positions_table_columns: string;
  /** JSON text: for each underlying whether it is shown. */
  instrumentFilter: string;
  /** Milliseconds between a trade of the primary account and its copies. */
  copyDelay: SettingNumber;
  isFullTableScroll: SettingSwitch;
  strike_range: SettingNumber;
  user_id: number | string;
}

/**
 * The user's settings as the account service keeps them, with its keys and their spelling. Any setting may be
 * missing; `setting` then gives the default.
 */
export type UserSettings = { [Key in keyof SettingValues]?: SettingValues[Key] | null };

export interface UserProfile {
  first_name?: string;
  last_name?: string;
  email?: string;
  phone_number?: string;
  /** Numeric code of the state or union territory. */
  state?: number | string;
  city?: string;
  gstNo?: string | null;
  /** 0: the e-mail still has to be verified. */
  isEmailVerified?: number;
  user_id?: number | string;
}

/** What the account service answers to a login, a sign-up and the load at start. */
export interface AccountBootstrapData {
  setting?: UserSettings;
  user_data?: UserProfile;
  brokercredentials?: BrokerAccount[];
  /** The user's token of the account service. */
  access_token?: string;
}

export type ThemeMode = 'dark' | 'light';
