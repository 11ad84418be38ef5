import { encipheredEntry } from '../model/storage/storedKey';
import type { KambalaPendingLogin, PendingLogin } from './records';

/** The last sign-in at Upstox or Zerodha that began in a browser. */
export const storedPendingLogin = encipheredEntry<PendingLogin>('pending_login');
export const storedKambalaLogin = encipheredEntry<KambalaPendingLogin>('kambala_login');
