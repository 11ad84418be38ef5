import { BrokersAlias, brokerInstrumentMappings, InstrumentIDs, stocks, VIXInstrumentIDs } from '../model';
import type { InstrumentId } from './records';

/** The ids under which the feed of a broker kind sends the indices and shares themselves. */
export const feedIndexIds = (brokerKind: string): Record<string, InstrumentId> =>
  brokerInstrumentMappings[brokerKind as BrokersAlias] ?? InstrumentIDs;

/** India VIX in the feed of a broker kind. */
export const feedVixId = (brokerKind: string): InstrumentId =>
  VIXInstrumentIDs[brokerKind as BrokersAlias] ?? VIXInstrumentIDs.xts;

/** Whether the feed of a broker kind sends an underlying's own price, without which its chain has no strikes. */
export const sendsSpotPrice = (brokerKind: string, underlying: string): boolean =>
  brokerKind !== BrokersAlias.GREEK || !stocks.includes(underlying);
