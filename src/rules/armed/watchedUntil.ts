import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { nameUnderWay } from '../../execution/underway';
import {
  type BrokerAccount,
  type PositionsStoryRow,
  parseExpiryDate,
  positionsStoryKey,
  primaryBrokerKey,
  setting,
  userSettingsKey,
} from '../../model';
import { ipcBridge } from '../../shell/bridge/page';
import { areStopsAtBroker } from '../stopOrders/areStopsAtBroker';
import { isOpenStopOrder, ordersOf } from '../stopOrders/openStopOrders';
import { levelsOf, nameArmed, openRows, tradingAccounts } from './countArmed';

/** What ends with the program and may act on any position. The account service keeps the MTM and account limits. */
const ENDS_WITH_PROGRAM = ['atmLimits', 'rules', 'scheduledExits'] as const;

const isAnyPositionWatched = (cache: QueryClient): boolean =>
  nameArmed(cache, ENDS_WITH_PROGRAM) !== '' || nameUnderWay(cache) !== '';

const isStopAtBroker = (cache: QueryClient, primary: BrokerAccount, row: PositionsStoryRow): boolean =>
  areStopsAtBroker(cache.getQueryData(userSettingsKey), primary) &&
  ordersOf(cache, primary).some((order) => order.instrumentId === row.instrumentId && isOpenStopOrder(order));

/** On the last day of an option the exchange closes at 15:30. */
const endOf = ({ expiry }: PositionsStoryRow): number => parseExpiryDate(expiry)?.setHours(15, 30) ?? 0;

/**
 * Until when positions may be open that would be left without a stop loss, a target, a rule or an exit if the program
 * ended now; 0 where there are none.
 */
export const watchedUntil = (cache: QueryClient, primary: BrokerAccount): number => {
  if (setting(cache.getQueryData(userSettingsKey), 'isPaperMode')) return 0;
  const watched = isAnyPositionWatched(cache)
    ? tradingAccounts(cache).flatMap(({ id }) => openRows(cache, id))
    : openRows(cache, primary.id).filter(
        (row) =>
          levelsOf(cache, 'target', row.instrumentId) > 0 ||
          (levelsOf(cache, 'sl', row.instrumentId) > 0 && !isStopAtBroker(cache, primary, row)),
      );
  return Math.max(0, ...watched.map(endOf));
};

const NOTE_EVERY_MS = 1000;

/** Makes the next start of the program ask the trader to check such positions, however this run ends. */
export const useNoteForNextStart = (): void => {
  const cache = useQueryClient();
  useEffect(() => {
    const note = () => {
      const primary = cache.getQueryData(primaryBrokerKey);
      // While a page loads, the last note of the page before stays valid.
      if (primary && cache.getQueryData(positionsStoryKey(primary.id)))
        ipcBridge()?.send('watched-until', watchedUntil(cache, primary));
    };
    const timer = setInterval(note, NOTE_EVERY_MS);
    return () => clearInterval(timer);
  }, [cache]);
};
