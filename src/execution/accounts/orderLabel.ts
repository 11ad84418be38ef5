import type { BrokerAccount } from '../../model';

/** The account's label in the notices of its orders. */
export const orderLabel = ({ tag, interactiveUserId, id }: BrokerAccount): string =>
  tag || interactiveUserId || String(id);
