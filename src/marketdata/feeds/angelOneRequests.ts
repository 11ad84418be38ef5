import { AngleOneInstrumentIDs, type InstrumentId, tradesAtBse, VIXInstrumentIDs } from '../../model';
import type { PricedOptions } from '../usePricedOptions';
import { subscribeRequest } from './angelOneSubscriptions';

const EXCHANGE_TYPE = { nse: 1, nseOptions: 2, bse: 3, bseOptions: 4 };

const request = (...lists: [exchangeType: number, tokens: (InstrumentId | undefined)[]][]): string =>
  subscribeRequest(lists.map(([exchangeType, tokens]) => ({ exchangeType, tokens: tokens.map(String) })));

const tokensOf = (...underlyings: string[]) => underlyings.map((name) => AngleOneInstrumentIDs[name]);

export const underlyingsRequest = request(
  [
    EXCHANGE_TYPE.nse,
    [
      ...tokensOf('BANKNIFTY', 'NIFTY', 'FINNIFTY', 'MIDCPNIFTY'),
      ...tokensOf('RELIANCE', 'ADANIPORTS', 'HAL', 'HDFCBANK', 'DIXON'),
      VIXInstrumentIDs.AngleOne,
    ],
  ],
  [EXCHANGE_TYPE.bse, tokensOf('BANKEX', 'SENSEX')],
);

/** Undefined without options. The same options give the same text, in whatever order they come. */
export const optionsRequest = ({ chain, custom, positions }: PricedOptions): string | undefined => {
  const legs = [...chain, ...custom, ...positions];
  if (legs.length === 0) return undefined;
  const [nse = [], bse = []] = [false, true].map((isBse) => {
    const tokens = legs.filter((leg) => tradesAtBse(leg.underlying) === isBse).map(({ id }) => String(id));
    return [...new Set(tokens)].sort();
  });
  return request([EXCHANGE_TYPE.nseOptions, nse], [EXCHANGE_TYPE.bseOptions, bse]);
};
