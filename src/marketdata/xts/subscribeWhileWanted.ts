import { isRefusal } from '../../gateway';
import { pause } from '../../model';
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
  for (let wanted = instruments; ; ) {
    try {
      return await subscribeAtXts(access, wanted);
    } catch (failure) {
      if (isRefusal(failure)) throw failure;
      await pause(RESEND_MS);
      wanted = stillWanted(wanted);
      if (wanted.length === 0) throw failure;
    }
  }
};
