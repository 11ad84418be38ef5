import { plainEntry } from '../model/storage/storedKey';

/** Referral code of the address through which the user came; sent with a sign-up. */
export const storedReferralCode = plainEntry<string>('pavona_ref');
