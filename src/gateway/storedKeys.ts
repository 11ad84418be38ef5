import { plainEntry } from '../model/storage/storedKey';

/** Whether a scarce XTS subscription limit is to be reported; false once the user has closed the notice. */
export const subscriptionNoticeEntry = plainEntry<boolean>('xts-subscription-notify');

/** How many instruments the XTS account may still subscribe. */
export const remainingSubscriptionsEntry = plainEntry<number>('remainingLimit');
