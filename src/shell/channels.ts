import type { GatewayRequests } from '../gateway/channels';
import type { MarketDataMessages, MarketDataPushes, MarketDataRequests } from '../marketdata/channels';
import type {
  OrderUpdatesMessages,
  OrderUpdatesPushes,
  OrderUpdatesRequests,
} from '../orderupdates/channels';
import type { AccountRequests } from './account/channels';
import type { LoggingMessages, LoggingPushes } from './logging/channels';
import type { ShellMessages, ShellPushes, ShellRequests } from './shellChannels';

/** Requests of a page that the main process answers. Each channel has a function from its values to the answer. */
export interface RequestChannels
  extends GatewayRequests,
    MarketDataRequests,
    OrderUpdatesRequests,
    AccountRequests,
    ShellRequests {}

/** Messages from a page to the main process that need no answer. Each channel has the list of its values. */
export interface OneWayChannels
  extends MarketDataMessages,
    OrderUpdatesMessages,
    LoggingMessages,
    ShellMessages {}

/** Messages from the main process to a page. Each channel has the list of its values. */
export interface PushChannels extends MarketDataPushes, OrderUpdatesPushes, LoggingPushes, ShellPushes {}

/** Pushes to one window; a push to a window that is gone is dropped. */
export type Push = <Name extends keyof PushChannels>(name: Name, ...values: PushChannels[Name]) => void;
