import type { QueryClient } from '@tanstack/react-query';
import { noteChange, openLedger } from '../../execution/underway';
import { perPage, readOrderTag } from '../../model';
import { keptStops } from '../storedKeys';
import { isOpen, type ReportedOrder } from './format';

interface Stops {
  /** By order id: the stop losses that stand at the primary's broker, or did when the last page ended. */
  standing: Set<string>;
  left?: ReadonlySet<string>;
}

const stopsOn = perPage((): Stops => ({ standing: new Set() }));

/** The stop losses that stood at the broker when the last page ended. Nobody has answered what they filled since. */
export const stopsOfLastPage = (cache: QueryClient): ReadonlySet<string> => {
  const stops = stopsOn(cache);
  if (stops.left) return stops.left;
  stops.left = new Set(openLedger(cache, keptStops, () => [...stops.standing]));
  // The last page's stop losses stay noted, because this page may end before it has read the orders.
  for (const id of stops.left) stops.standing.add(id);
  return stops.left;
};

/** Notes for the next page whether an order is a stop loss that stands at the broker. */
export const noteStop = (cache: QueryClient, order: ReportedOrder): void => {
  const { standing } = stopsOn(cache);
  const isStanding = order.stopPrice > 0 && readOrderTag(order.tag).isStopLoss && isOpen(order);
  if (standing.has(order.id) === isStanding) return;
  stopsOfLastPage(cache);
  if (isStanding) standing.add(order.id);
  else standing.delete(order.id);
  noteChange(cache);
};
