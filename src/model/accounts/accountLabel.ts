import type { BrokerAccount } from '../records';

type LabelFields = Partial<Pick<BrokerAccount, 'tag' | 'interactiveUserId' | 'marketUserId' | 'brokerName'>>;

/** The name of an account in notices. */
export const accountLabel = (account: LabelFields): string =>
  account.tag || account.interactiveUserId || account.brokerName || '';

/** The name of an account in the notices of its order stream. */
export const streamAccountLabel = (account: LabelFields): string =>
  account.tag || account.interactiveUserId || account.marketUserId || account.brokerName || '';
