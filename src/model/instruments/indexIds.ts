import { BrokersAlias, type InstrumentId } from '../records';

/** Ids of the underlyings themselves, under which each broker's feed sends their spot prices. */
type IndexIds<Id extends InstrumentId = InstrumentId> = Record<string, Id>;

/** The exchange's own tokens of the stocks, which most brokers use as they are. */
const stockTokens = { RELIANCE: 2885, HDFCBANK: 1333, ADANIPORTS: 15083, DIXON: 21690, HAL: 2303 };

export const InstrumentIDs: IndexIds<number> = {
  NIFTY: 26000,
  BANKNIFTY: 26001,
  FINNIFTY: 26034,
  MIDCPNIFTY: 26121,
  SENSEX: 26065,
  BANKEX: 26118,
  ...stockTokens,
};

export const MultiTradeInstrumentIDs: IndexIds<number> = {
  NIFTY: 26000,
  BANKNIFTY: 26009,
  FINNIFTY: 26037,
  MIDCPNIFTY: 26074,
  SENSEX: 1,
  BANKEX: 12,
  ...stockTokens,
};

export const GreekInstrumentIDs = MultiTradeInstrumentIDs;
const KambalaInstrumentIDs = MultiTradeInstrumentIDs;

export const UpstoxInstrumentIDs: IndexIds<string> = {
  NIFTY: 'NSE_INDEX|Nifty 50',
  BANKNIFTY: 'NSE_INDEX|Nifty Bank',
  FINNIFTY: 'NSE_INDEX|Nifty Fin Service',
  MIDCPNIFTY: 'NSE_INDEX|NIFTY MID SELECT',
  SENSEX: 'BSE_INDEX|SENSEX',
  BANKEX: 'BSE_INDEX|BANKEX',
  RELIANCE: 'NSE_EQ|INE002A01018',
  HDFCBANK: 'NSE_EQ|INE040A01034',
  ADANIPORTS: 'NSE_EQ|INE742F01042',
  DIXON: 'NSE_EQ|INE935N01020',
  HAL: 'NSE_EQ|INE066F01020',
};

/** Kotak uses the names of indices as their ids. */
export const KotakInstrumentIds: IndexIds = {
  NIFTY: 'Nifty 50',
  BANKNIFTY: 'Nifty Bank',
  FINNIFTY: 'Nifty Fin Service',
  MIDCPNIFTY: 'NIFTY MID SELECT',
  SENSEX: 'SENSEX',
  BANKEX: 'BANKEX',
  ...stockTokens,
};

export const AngleOneInstrumentIDs: IndexIds<number> = {
  NIFTY: 99926000,
  BANKNIFTY: 99926009,
  FINNIFTY: 99926037,
  MIDCPNIFTY: 99926074,
  SENSEX: 99919000,
  BANKEX: 99919012,
  ...stockTokens,
};

export const ZerodhaInstrumentIDs: IndexIds<number> = {
  NIFTY: 256265,
  BANKNIFTY: 260105,
  FINNIFTY: 257801,
  MIDCPNIFTY: 288009,
  SENSEX: 265,
  BANKEX: 274441,
  RELIANCE: 738561,
  HDFCBANK: 341249,
  ADANIPORTS: 3861249,
  DIXON: 5552641,
  HAL: 589569,
};

/** Paper trading streams the MultiTrade feed. */
export const brokerInstrumentMappings: Record<BrokersAlias, IndexIds> = {
  [BrokersAlias.XTS]: InstrumentIDs,
  [BrokersAlias.MULTITRADE]: MultiTradeInstrumentIDs,
  [BrokersAlias.PAPERTRADE]: MultiTradeInstrumentIDs,
  [BrokersAlias.UPSTOX]: UpstoxInstrumentIDs,
  [BrokersAlias.KOTAK]: KotakInstrumentIds,
  [BrokersAlias.ANGLEONE]: AngleOneInstrumentIDs,
  [BrokersAlias.Zerodha]: ZerodhaInstrumentIDs,
  [BrokersAlias.GREEK]: GreekInstrumentIDs,
  [BrokersAlias.KAMBALA]: KambalaInstrumentIDs,
};

/** India VIX. */
export const VIXInstrumentIDs: Record<BrokersAlias, InstrumentId> = {
  [BrokersAlias.XTS]: 26002,
  [BrokersAlias.MULTITRADE]: 26017,
  [BrokersAlias.PAPERTRADE]: 26017,
  [BrokersAlias.UPSTOX]: 'NSE_INDEX|India VIX',
  [BrokersAlias.KOTAK]: 'INDIA VIX',
  [BrokersAlias.ANGLEONE]: 99926017,
  [BrokersAlias.Zerodha]: 264969,
  [BrokersAlias.GREEK]: 26017,
  [BrokersAlias.KAMBALA]: 26017,
};
