import type { QueryClient } from '@tanstack/react-query';
import type { FlowResult } from '../../execution';
import type { LegsInput } from '../../execution/page';
import type { BrokerAccount, UserSettings } from '../../model';
import type { LoneOrders } from './placeAlone';

/** What the rules on each tick use of the page. Orders settle when the broker has answered; no tick waits for them. */
export interface TickPage extends LoneOrders {
  cache: QueryClient;
  settings: UserSettings;
  primary: BrokerAccount;
  /** The trader's default order quantity. */
  orderQuantity: number;
  placeLegs: (legs: LegsInput) => Promise<FlowResult>;
  /** Asks the XTS server for a last price, which then stands in the quote cache. */
  fetchQuote: (instrumentId: number) => Promise<unknown>;
}
