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

/** A page asks, the main process answers: channel name to a function from the values to the answer. */
export interface RequestChannels
  extends GatewayRequests,
    MarketDataRequests,
    OrderUpdatesRequests,
    AccountRequests,
    ShellRequests {}

/** A page tells the main process something: channel name to the values. */
export interface OneWayChannels
  extends MarketDataMessages,
    OrderUpdatesMessages,
    LoggingMessages,
    ShellMessages {}

/** The main process tells a page something: channel name to the values. */
export interface PushChannels extends MarketDataPushes, OrderUpdatesPushes, LoggingPushes, ShellPushes {}

/** Pushes to one window; a push to a window that is gone is dropped. */
export type Push = <Name extends keyof PushChannels>(name: Name, ...values: PushChannels[Name]) => void;
