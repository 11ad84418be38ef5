import { BrokersAlias, type InstrumentData, type InstrumentId, type InstrumentList } from '../records';
import { getInstrumentData } from './instrumentFiles';

const listNames = {
  [BrokersAlias.XTS]: 'weeklyInstruments',
  [BrokersAlias.MULTITRADE]: 'multiTradeInstruments',
  [BrokersAlias.PAPERTRADE]: 'multiTradeInstruments',
  [BrokersAlias.UPSTOX]: 'upstoxInstruments',
  [BrokersAlias.KOTAK]: 'kotakInstruments',
  [BrokersAlias.ANGLEONE]: 'angleOneInstruments',
  [BrokersAlias.Zerodha]: 'zerodhaInstruments',
  [BrokersAlias.GREEK]: 'greekInstruments',
  [BrokersAlias.KAMBALA]: 'kambalaInstruments',
} as const satisfies Record<BrokersAlias, keyof InstrumentData>;

type InstrumentOf<Broker extends BrokersAlias> = InstrumentData[(typeof listNames)[Broker]]['rows'][number];

/** The options that a broker lists. */
export const instrumentsOf = (
  instruments: InstrumentData,
  brokerName: BrokersAlias = BrokersAlias.XTS,
): InstrumentList<unknown> => instruments[listNames[brokerName] ?? listNames.xts];

/** The broker's id of an option. If the broker does not list the option: 0, or nothing at Upstox. */
export const getExchangeId = async (
  tradingSymbol: string,
  brokerName: BrokersAlias = BrokersAlias.XTS,
): Promise<InstrumentId | undefined> => {
  const list = instrumentsOf(await getInstrumentData(), brokerName);
  const row = list.bySymbol(tradingSymbol);
  if (row) return list.idOf(row);
  return brokerName === BrokersAlias.UPSTOX ? undefined : 0;
};

/** The broker's own record of an instrument. */
export const getExchangeDataByExchangeId = async <Broker extends BrokersAlias = 'xts'>(
  instrumentId: InstrumentId,
  brokerName: Broker = BrokersAlias.XTS as Broker,
): Promise<InstrumentOf<Broker> | undefined> =>
  instrumentsOf(await getInstrumentData(), brokerName).byId(instrumentId) as InstrumentOf<Broker> | undefined;
