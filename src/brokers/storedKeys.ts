import { encipheredEntry } from '../model/storedKey';
import type { KambalaPendingLogin } from './records';

export const storedKambalaLogin = encipheredEntry<KambalaPendingLogin>('kambala_login');
