import { greekSession } from '../../gateway';
import { type BrokerAccount, GreekInstrumentIDs, tradesAtBse, VIXInstrumentIDs } from '../../model';
import type { Frame } from '../line/socket';
import type { PricedLeg } from '../pricedLegs';
import type { PriceBatch } from '../records';
import type { PricedOptions } from '../usePricedOptions';
import { decodeBinaryPacket } from './greekPackets';
import { greekRequest, greekText } from './greekSocket';

const indices = ['BANKNIFTY', 'NIFTY', 'FINNIFTY', 'MIDCPNIFTY', 'SENSEX', 'BANKEX'];
const indexSymbols = [...indices.map((name) => GreekInstrumentIDs[name]), VIXInstrumentIDs.Greek].map(
  (id) => ({
    symbol: String(id),
  }),
);

const optionSymbol = ({ underlying, id }: PricedLeg) => ({
  token: String(id),
  segment: tradesAtBse(underlying) ? '5' : '2',
});

/** The requests for the indices, for the strike maps and, once they are read, for the positions. */
export const greekSubscriptions = (account: BrokerAccount, options: PricedOptions): string[] => {
  const { gscid, gcid } = greekSession(account);
  const request = (type: string, symbols: object[]) =>
    greekRequest(account, type, { symbols }, { gscid, gcid });
  const lists = [[...options.chain, ...options.custom], ...(options.hasStory ? [options.positions] : [])];
  return [
    request('binaryIndex', indexSymbols),
    ...lists.map((legs) => request('binaryData', legs.map(optionSymbol))),
  ];
};

/** The price in a frame, which comes as a packet or as a broadcast text. */
export const greekPrices = (account: BrokerAccount, frame: Frame): PriceBatch => {
  const price =
    typeof frame === 'string' ? readBroadcast(greekText(account, frame)) : decodeBinaryPacket(frame);
  return price ? [price] : [];
};

const readBroadcast = (text: string): PriceBatch[number] | undefined => {
  const { svcName, streaming_type, data } = parse(text)?.response ?? {};
  if (svcName !== 'Broadcast') return undefined;
  const id = streaming_type === 'marketPicture' ? data?.exchange_token : data?.indexCode;
  return [Number(id) || id, Number(data?.ltp)];
};

const parse = (text: string) => {
  try {
    return JSON.parse(text);
  } catch (error) {
    // The text itself is not logged, because a broken reply to the login would hold the session.
    console.error('Invalid JSON from WS:', error);
    return undefined;
  }
};
