import { PAPER_ACCOUNT_ID, paperTradeAccount } from '../accounts/paperAccount';
import { type BrokerAccount, BrokersAlias, type ContractExpiration } from '../records';

/** The account's own id. In paper mode the listed primary has the paper account's id, and its own as `masterId`. */
const ownId = ({ id, masterId }: BrokerAccount): number | undefined =>
  id === PAPER_ACCOUNT_ID ? masterId : id;

/** The account marked primary, else the first. */
export const primaryOf = (accounts: readonly BrokerAccount[]): BrokerAccount | undefined =>
  accounts.find(({ role }) => role === 'primary') ?? accounts[0];

/**
 * The account whose feed drives the market data: the primary one, or a paper account when there is none.
 * In paper mode a real account keeps its broker, and with it its feed, but trades as the paper account.
 */
export const choosePrimaryBroker = (
  accounts: readonly BrokerAccount[] | null | undefined,
  isPaperMode: boolean,
  accessToken: string,
): BrokerAccount => {
  const chosen = primaryOf(accounts ?? []);
  const account = chosen
    ? { ...structuredClone(chosen), masterId: ownId(chosen) }
    : paperTradeAccount(accessToken);
  if (!isPaperMode) return account;
  return {
    ...account,
    id: PAPER_ACCOUNT_ID,
    isPaperTrade: true,
    tempName: BrokersAlias.PAPERTRADE,
    token: { ...account.token, access_token: accessToken },
  };
};

/**
 * The account whose positions are shown after the primary has changed. Every change of an account brings the same
 * primary again, now with the list of `accounts`. A family account then stays shown; otherwise the trader's next exit
 * would close the primary's positions instead of that account's.
 */
export const followPrimaryBroker = (
  shown: BrokerAccount | undefined,
  primary: BrokerAccount,
  accounts: readonly BrokerAccount[] = [],
): BrokerAccount => {
  const family = accounts.find(({ id }) => id === shown?.id);
  if (family && family.id !== primary.id) return family;
  const stays = shown && shown.id !== primary.id && primary.isPaperTrade;
  const next = stays ? shown : { ...primary };
  if (!next.isPaperTrade) return next;
  return { ...next, id: PAPER_ACCOUNT_ID, brokerName: BrokersAlias.PAPERTRADE };
};

/** The user's stored choice if it is listed, else the contract that expires first. Without a list, the present one. */
export const chooseExpiry = (
  contracts: readonly ContractExpiration[],
  stored: string | null,
  present: string,
): string => {
  if (stored && contracts.some(({ expiry }) => expiry === stored)) return stored;
  return (
    contracts.reduce(
      (first, { expiry }) => (first && new Date(first) <= new Date(expiry) ? first : expiry),
      '',
    ) || present
  );
};
