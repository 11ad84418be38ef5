import { type BrokersAlias, brokerInstrumentMappings, InstrumentIDs, VIXInstrumentIDs } from '../model';
import type { InstrumentId } from './records';

/** The ids under which the feed of a broker kind sends the indices and shares themselves. */
export const feedIndexIds = (brokerKind: string): Record<string, InstrumentId> =>
  brokerInstrumentMappings[brokerKind as BrokersAlias] ?? InstrumentIDs;

/** India VIX in the feed of a broker kind. */
export const feedVixId = (brokerKind: string): InstrumentId =>
  VIXInstrumentIDs[brokerKind as BrokersAlias] ?? VIXInstrumentIDs.xts;
