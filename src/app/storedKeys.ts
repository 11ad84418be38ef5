import { plainEntry } from '../model/storage/storedKey';

/** Referral code of the address through which the user came; sent with a sign-up. */
export const storedReferralCode = plainEntry<string>('pavona_ref');

/** What the switch to paper trading has ended while live positions were open: "1 stop loss and 1 MTM limit". */
export const storedEndedLive = plainEntry<string>('endedLive');
