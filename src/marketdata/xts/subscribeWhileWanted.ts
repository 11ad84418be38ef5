import { isRefusal } from '../../gateway';
import { pause, within } from '../../model';
import { createPatience } from '../line/patience';
import type { XtsInstrumentRef } from '../records';
import { subscribeAtXts, type XtsMarketAccess } from './marketApi';

const RESEND_MS = 2000;

/**
 * Subscribes instruments, and asks again until the server has taken or refused them, because no stop loss acts without
 * their prices. `stillWanted` says which of them are still needed by then. If none is, the last failure is thrown.
 */
export const subscribeWhileWanted = async (
  access: XtsMarketAccess,
  instruments: XtsInstrumentRef[],
  stillWanted: (instruments: XtsInstrumentRef[]) => XtsInstrumentRef[],
): ReturnType<typeof subscribeAtXts> => {
  const patiently = createPatience();
  /** Requests that a slow server may still accept. Their failures no longer matter. */
  const earlier: ReturnType<typeof subscribeAtXts>[] = [];
  for (let wanted = instruments; ; ) {
    const answer = subscribeAtXts(access, wanted);
    try {
      return await patiently((limit) => within(limit, Promise.race([...earlier, answer])));
    } catch (failure) {
      if (isRefusal(failure)) throw failure;
      earlier.push(answer.catch(() => new Promise(() => {})));
      await pause(RESEND_MS);
      wanted = stillWanted(wanted);
      if (wanted.length === 0) throw failure;
    }
  }
};
