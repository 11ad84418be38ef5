import type { BrokerColumnSetting, BrokerSummarySettings } from './records';
import { encipheredEntry, plainEntry } from './storage/storedKey';

/** The signed-in user's token of the account service. */
export const storedAccessToken = encipheredEntry<string>('access_token');
export const storedEmail = encipheredEntry<string>('email');

/** The selected underlying and the `expiry` of its selected contract. */
export const storedInstrumentName = encipheredEntry<string>('instrumentName');
export const storedInstrumentExpiry = encipheredEntry<string>('instrumentExpiry');

/** In units, not lots. */
export const storedOrderQuantity = encipheredEntry<number>('orderQuantity');
/** In index points. */
export const storedHedgeDistance = encipheredEntry<number>('hedge_distance');
export const storedHedgeFlag = encipheredEntry<boolean>('hedgeFlag');

/** Rows of the option chain on each side of the ATM strike. */
export const storedDisplayRowMultiplier = encipheredEntry<number>('displayRowMultiplier');
/** The dashboard's strategy tab. */
export const storedStrategyGroup = encipheredEntry<string>('strategy_group');
/** The rules panel's tab. */
export const storedDefaultRule = encipheredEntry<string>('rule');

/** Whether the option chain shows its open-interest columns. */
export const storedOiFlag = encipheredEntry<boolean>('oiFlag');

/** Whether the positions screen shows an expiry, by "UNDERLYING::DDMONYYYY". */
export const storedExpiryFilters = plainEntry<Record<string, boolean>>('position_expiry_filters');

export const storedBrokerColumns = plainEntry<BrokerColumnSetting[]>('brokerwise_positions_columns');

export const storedBrokerSummary = plainEntry<BrokerSummarySettings>('brokerwise_summary_settings');
