/** The broker kinds: what an account's `brokerName` holds and every per-broker table is keyed by. */
export const BrokersAlias = {
  XTS: 'xts',
  MULTITRADE: 'multitrade',
  UPSTOX: 'Upstox',
  PAPERTRADE: 'PaperTrade',
  KOTAK: 'Kotak',
  Zerodha: 'Zerodha',
  ANGLEONE: 'AngleOne',
  GREEK: 'Greek',
  KAMBALA: 'Kambala',
} as const;
export type BrokersAlias = (typeof BrokersAlias)[keyof typeof BrokersAlias];

/** The program's own name of an option: "NIFTY 28AUG2025 CE 24500". */
export type TradingSymbol = string;

/** A broker's id of an instrument: a number, at Upstox the text of its instrument key. */
export type InstrumentId = number | string;

export type OptionType = 'CE' | 'PE';

/** One contract of an underlying. */
export interface ContractExpiration {
  /** Date and time without a zone, read as local time: "2026-08-11T14:30:00". */
  expiry: string;
  LotSize: number | string;
  /** Largest quantity of one order at the exchange. */
  FreezeQty: number | string;
}

/** Underlying name to its contracts, nearest first. */
export type ContractExpirations = Record<string, ContractExpiration[]>;

/** The options of each broker, as its instrument file gives them, reduced to the fields that the program reads. */
export interface XtsInstrument {
  Name: string;
  /** The same text as the contract's `expiry`. */
  ContractExpiration: string;
  StrikePrice: number | string;
  ExchangeSegment: number | string;
  ExchangeInstrumentID: number | string;
  /** The `TradingSymbol`. */
  displayName: string;
}

export interface MultiTradeInstrument {
  symbol: string;
  /** DDMONYYYY. */
  expiry_date: string;
  option_type: string;
  strike_price: number | string;
  security_id: number | string;
  security_description: string;
}

export interface UpstoxInstrument {
  name: string;
  /** Epoch milliseconds. */
  expiry: number | string;
  strike_price: number | string;
  instrument_type: string;
  instrument_key: string;
  /** "NIFTY 24500 CE 28 AUG 25". */
  trading_symbol: string;
}

export interface KotakInstrument {
  pSymbolName: string;
  /** "NIFTY28AUG2524500.00CE". */
  pScripRefKey: string;
  pOptionType: string;
  /** Strike in paise. The file spells the name with a semicolon. */
  'dStrikePrice;': number | string;
  /** Seconds, since 1980 for the National Stock Exchange. The file spells the name with a blank. */
  'lExpiryDate ': number | string;
  pSymbol: number | string;
  pTrdSymbol: string;
}

export interface AngleOneInstrument {
  name: string;
  /** DDMONYYYY. */
  expiry: string;
  /** YYYY-MM-DD. */
  expiryDt: string;
  /** Ends in "CE" or "PE". */
  symbol: string;
  /** Strike in paise. */
  strike: number | string;
  /** Strike in points. */
  strikePrice: number | string;
  token: number | string;
}

export interface ZerodhaInstrument {
  name: string;
  /** YYYY-MM-DD. */
  expiry: string;
  strike: number | string;
  instrument_type: string;
  instrument_token: number | string;
  tradingsymbol: string;
}

export interface GreekInstrument {
  Symbol: string;
  /** DDMONYYYY. */
  ExpiryDate: string;
  /** The `TradingSymbol`. */
  Description: string;
  ExchangeToken: number | string;
}

export interface KambalaInstrument extends GreekInstrument {
  TradingSymbol: string;
}

/** One broker's instruments with the look-ups that every order needs; none of them walks the list. */
export interface InstrumentList<Instrument> {
  /** In the order of the file. */
  readonly rows: readonly Instrument[];
  /** The first row of that symbol. */
  bySymbol(symbol: TradingSymbol): Instrument | undefined;
  /** The first row with that id; a number and its text are the same id. */
  byId(id: InstrumentId | null | undefined): Instrument | undefined;
  /** The first row that the broker itself calls so. */
  byBrokerSymbol(symbol: string): Instrument | undefined;
  /** All rows of one contract, in the order of the file. `expiry` is the symbol's word: "28AUG2025". */
  ofContract(underlying: string, expiry: string): readonly Instrument[];
  /** The broker's id of the row. */
  idOf(row: Instrument): InstrumentId;
  /** The program's own name of the row. */
  symbolOf(row: Instrument): TradingSymbol;
  /** What the broker itself calls the row. */
  brokerSymbolOf(row: Instrument): string;
}

/** What the nine instrument files hold. */
export interface InstrumentData {
  /** Without the contracts that have expired. */
  indexContractExpirations: ContractExpirations;
  weeklyInstruments: InstrumentList<XtsInstrument>;
  multiTradeInstruments: InstrumentList<MultiTradeInstrument>;
  upstoxInstruments: InstrumentList<UpstoxInstrument>;
  kotakInstruments: InstrumentList<KotakInstrument>;
  angleOneInstruments: InstrumentList<AngleOneInstrument>;
  zerodhaInstruments: InstrumentList<ZerodhaInstrument>;
  greekInstruments: InstrumentList<GreekInstrument>;
  kambalaInstruments: InstrumentList<KambalaInstrument>;
}

/** The header bar's selection, as the rule engines read it. */
export interface NavInsData {
  /** ATM strike; null while unknown. */
  atmPrice: number | null;
  instrumentExpiry: string | null;
  instrumentName: string;
}

/** One row of the price rules form. */
export interface PriceRuleRow {
  /** "1", "2", ... */
  id: string;
  /** "1" price check, "2" price action, "3" price difference, "4" range check. */
  selectedRollingOption: string;
  /** For the calls: the limit of a price check, the width of a price action's band. */
  upperBound: string;
  /** The same for the puts. */
  lowerBound: string;
  /** Price difference: the strikes of both legs, "24500-NIFTY". */
  ceStrike: string;
  peStrike: string;
  /** Their ids; 0 while unknown. */
  ceInstrumentId: InstrumentId;
  peInstrumentId: InstrumentId;
  diffType: string;
  difference: string;
  /** The difference after the rule has last moved. */
  currentDifference?: number;
  /** Price difference: the underlying; empty for the selected one. */
  instrumentName: string;
  /** The strikes that a saved rule was made with while it is edited, else "0". */
  oldCeStrike: string;
  oldPeStrike: string;
  /** Range check: strike offsets such as "OTM+2". */
  from?: string;
  to?: string;
  /** The rule has been saved. */
  isDisabled?: boolean;
  errors: Record<string, string>;
}

export interface MtmPoint {
  /** Epoch milliseconds. */
  timestamp: number;
  /** Rupees, two decimals. */
  mtm: number;
}

/** One minute of one underlying. */
export interface IndexMetricsSample {
  /** Epoch milliseconds of the minute's start. */
  timestamp: number;
  atmStraddle: number;
  atmStrike: number;
  spotPrice: number;
  syntheticPrice: number;
  vix: number;
  /** Price of the ATM call; absent while unknown. */
  ceQuote?: number;
  peQuote?: number;
}

export type NoticeVariant = 'error' | 'warning' | 'success' | 'info' | 'default';

/** One notice of the notification log. */
export interface ErrorNotification {
  id: number;
  /** Epoch milliseconds. */
  timestamp: number;
  /** UTC day, YYYY-MM-DD. */
  date: string;
  /** Local time of day, 24-hour clock. */
  time: string;
  message: string;
  variant: NoticeVariant;
  /** The account's label; only when known. */
  brokerId?: string;
}
