import { plainEntry } from '../model/storage/storedKey';

/** Whether a notice tells that few XTS subscriptions are left; false once the user has closed that notice. */
export const subscriptionNoticeEntry = plainEntry<boolean>('xts-subscription-notify');

/** How many instruments the XTS account may still subscribe. */
export const remainingSubscriptionsEntry = plainEntry<number>('remainingLimit');
