import type { BrokerAccount } from '../records';

type LabelFields = Partial<Pick<BrokerAccount, 'tag' | 'interactiveUserId' | 'marketUserId' | 'brokerName'>>;

/** What notices call an account. */
export const accountLabel = (account: LabelFields): string =>
  account.tag || account.interactiveUserId || account.brokerName || '';

/** What the notices of its order stream call it. */
export const streamAccountLabel = (account: LabelFields): string =>
  account.tag || account.interactiveUserId || account.marketUserId || account.brokerName || '';
