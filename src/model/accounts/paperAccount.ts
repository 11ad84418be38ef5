import { type BrokerAccount, BrokersAlias } from '../records';

export const PAPER_ACCOUNT_ID = -1;

/** Stands in for the primary account of a user without broker accounts. */
export const paperTradeAccount = (accessToken: string): BrokerAccount => ({
  brokerName: BrokersAlias.PAPERTRADE,
  brokerServer: '',
  id: PAPER_ACCOUNT_ID,
  isPaperTrade: true,
  token: {
    access_token: accessToken,
    interactive_token: '',
    market_token: '',
    interactive_url: '',
    sid: '',
    serverId: '',
    hsServerId: '',
  },
});
