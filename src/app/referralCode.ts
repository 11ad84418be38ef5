import { setLocalStorageData } from '../model/page';
import { storedReferralCode } from './storedKeys';

/** Keeps the referral code of an address's query text, and answers it; empty when there is none. */
export const keepReferralCode = (query: string): string => {
  const parameters = new URLSearchParams(query);
  const code = parameters.get('ref') || parameters.get('referral') || '';
  if (code) setLocalStorageData(storedReferralCode, code);
  return code;
};
