import { type BrokerAccount, BrokersAlias, PAPER_ACCOUNT_ID } from '../../model';

/** The account's label in the notices of its orders. On paper the primary trades under a name of its own. */
export const orderLabel = ({ tag, interactiveUserId, id }: BrokerAccount): string =>
  id === PAPER_ACCOUNT_ID ? BrokersAlias.PAPERTRADE : tag || interactiveUserId || String(id);
