import {
  atStrike,
  BrokersAlias,
  type InstrumentData,
  type InstrumentId,
  InstrumentIntervals,
  type MoveToStrike,
  originalInstrumentIntervals,
  type PositionsStoryRow,
  readSymbol,
  type TradingSymbol,
} from '../../model';
import { instrumentsOf } from '../../model/page';
import type { HeldOption } from './format';

/** All that the rows of one account's story are built with. */
export interface StoryMarket {
  instruments: InstrumentData;
  /** The kind of broker whose instrument ids the quote cache uses. */
  feedBroker: BrokersAlias;
  /** The kind of broker whose instrument ids name the neighbouring strikes. */
  lookupBroker: BrokersAlias;
  /** The strikes to move to lie as far apart as at the exchange, not as the user has set it. */
  movesByExchangeInterval: boolean;
  /** A seventh strike to move to, that many intervals out of the money, when it is further away than three. */
  initialMoveTo: number;
}

type Neighbours = Pick<
  PositionsStoryRow,
  | 'moveAwayTradingSymbol'
  | 'moveAwayInstrumentId'
  | 'closeAwayTradingSymbol'
  | 'closeAwayInstrumentId'
  | 'moveToStrikes'
>;

const noNeighbours: Neighbours = {
  moveAwayTradingSymbol: '',
  moveAwayInstrumentId: 0,
  closeAwayTradingSymbol: '',
  closeAwayInstrumentId: 0,
  moveToStrikes: [],
};

const idOf = (market: StoryMarket, tradingSymbol: string, broker: BrokersAlias): InstrumentId | undefined => {
  const list = instrumentsOf(market.instruments, broker);
  const row = list.bySymbol(tradingSymbol);
  if (row) return list.idOf(row);
  return broker === BrokersAlias.UPSTOX ? undefined : 0;
};

const neighboursOf = (held: TradingSymbol, market: StoryMarket): Neighbours => {
  const { underlying, type, strike } = readSymbol(held);
  const interval = InstrumentIntervals[underlying];
  if (!interval) return noNeighbours;
  const exchangeInterval = originalInstrumentIntervals[underlying] ?? interval;
  const step = market.movesByExchangeInterval ? exchangeInterval : interval;
  const outwards = type === 'CE' ? 1 : -1;

  const optionAt = (points: number): MoveToStrike => {
    const tradingSymbol = atStrike(held, strike + points);
    return { tradingSymbol, instrumentId: idOf(market, tradingSymbol, market.lookupBroker) ?? 0 };
  };
  const away = optionAt(outwards * interval);
  const close = optionAt(-outwards * interval);
  const targets = [1, 2, 3, -1, -2, -3].map((steps) => steps * step);
  if (Math.abs(market.initialMoveTo) > 3) targets.push(outwards * market.initialMoveTo * step);
  return {
    moveAwayTradingSymbol: away.tradingSymbol,
    moveAwayInstrumentId: away.instrumentId,
    closeAwayTradingSymbol: close.tradingSymbol,
    closeAwayInstrumentId: close.instrumentId,
    moveToStrikes: targets.map(optionAt),
  };
};

/** One position as every screen and rule reads it. */
export const storyRow = (held: HeldOption, market: StoryMarket): PositionsStoryRow => {
  const { tradingSymbol, netQuantity, closedBuyQuantity, closedSellQuantity } = held;
  const { avgBuyPrice, avgSellPrice, netPrice = 0 } = held;
  const option = readSymbol(tradingSymbol);
  if (!option.type) throw new Error(`${tradingSymbol} is no option.`);

  const isFlat = netQuantity === 0;
  const openPrice = (netQuantity > 0 ? avgBuyPrice : avgSellPrice) || netPrice;
  return {
    instrument: option.underlying,
    expiry: option.expiry,
    derivativeType: option.type,
    strikePrice: String(option.strike),
    tradingSymbol,
    instrumentId: held.instrumentId,
    marketFeedId: idOf(market, tradingSymbol, market.feedBroker),
    netQuantity,
    closedBuyQuantity,
    closedSellQuantity,
    avgBuyPrice,
    avgSellPrice,
    openTradePrice: isFlat ? 0 : Number(openPrice.toFixed(2)),
    realizedMtm: isFlat ? (avgSellPrice - avgBuyPrice) * Math.min(closedBuyQuantity, closedSellQuantity) : 0,
    exchangeSegment: held.exchangeSegment,
    ...(isFlat ? noNeighbours : neighboursOf(tradingSymbol, market)),
  };
};
