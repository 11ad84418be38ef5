import { useEffect } from 'react';
import { isBetween315And335 } from '../../marketdata';
import { useWebSocketContext } from '../../marketdata/page';
import { useInstrumentStoreContext, useOrderStoreContext } from '../../model/page';
import { useUserSettings } from '../../shell/account/page';
import { untilToday } from '../untilToday';

/**
 * Makes the server feed send open interest and equilibrium prices of the selected underlying: at once while the chain
 * shows open interest, otherwise from 15:15, in time for the closing session.
 */
export const useServerFeedSubscription = (): void => {
  const { isConnected, sendMessage } = useWebSocketContext();
  const { instrumentName: instrument } = useInstrumentStoreContext();
  const { oiFlag } = useOrderStoreContext();
  const userId = useUserSettings().data?.user_id;

  useEffect(() => {
    const subscribe = () => {
      if (isConnected) sendMessage({ user_id: userId, instrument });
    };
    if (oiFlag || isBetween315And335()) subscribe();
    const wait = untilToday(15, 15);
    if (oiFlag || wait <= 0) return;
    const timer = setTimeout(subscribe, wait);
    return () => clearTimeout(timer);
  }, [isConnected, sendMessage, instrument, oiFlag, userId]);
};
