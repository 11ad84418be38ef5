import {
  InstrumentIDs,
  InstrumentSegment,
  OptionInstrumentSegment,
  readSymbol,
  VIXInstrumentIDs,
} from '../../model';
import type { InstrumentToSubscribe, XtsInstrumentRef } from '../records';

/** The reference of an underlying's own index or share, or of one of its options. */
export const refOfInstrument = (instrumentId: number, underlying: string): XtsInstrumentRef => {
  const segments = instrumentId === InstrumentIDs[underlying] ? InstrumentSegment : OptionInstrumentSegment;
  return { exchangeSegment: segments[underlying] ?? 0, exchangeInstrumentID: instrumentId };
};

export const refOfSymbol = ({ instrumentId, tradingSymbol }: InstrumentToSubscribe): XtsInstrumentRef =>
  refOfInstrument(Number(instrumentId), readSymbol(tradingSymbol).underlying);

/**
 * What is subscribed for a single id. The id of any index or share brings all indices and shares with it, and that of
 * the selected underlying brings India VIX as well.
 */
export const refsOfSelected = (instrumentId: number, selected: string): XtsInstrumentRef[] => {
  const isSpot = Object.values(InstrumentIDs).includes(instrumentId);
  if (!isSpot) return [refOfInstrument(instrumentId, selected)];
  const spots = Object.entries(InstrumentIDs).map(([underlying, id]) => refOfInstrument(id, underlying));
  if (instrumentId !== InstrumentIDs[selected]) return spots;
  return [
    ...spots,
    { exchangeSegment: InstrumentSegment.NIFTY!, exchangeInstrumentID: Number(VIXInstrumentIDs.xts) },
  ];
};

/** One entry per instrument: a known one keeps its place and takes the new reference. */
export const mergeRefs = (known: XtsInstrumentRef[], added: XtsInstrumentRef[]): XtsInstrumentRef[] => [
  ...new Map([...known, ...added].map((ref) => [ref.exchangeInstrumentID, ref])).values(),
];
