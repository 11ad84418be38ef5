/** The kinds of broker: an account's `brokerName` holds one of them, and every per-broker table has them as keys. */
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

/** The brokers at which real money is traded. */
export type LiveBrokerKind = Exclude<BrokersAlias, typeof BrokersAlias.PAPERTRADE>;

/** The program's own name of an option: "NIFTY 28AUG2025 CE 24500". */
export type TradingSymbol = string;

/** A broker's id of an instrument: a number, at Upstox the text of its instrument key. */
export type InstrumentId = number | string;

export type OptionType = 'CE' | 'PE';

export type Side = 'BUY' | 'SELL';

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

/** One option in the XTS instrument file. This record and those below hold only the fields that the program reads. */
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

/** One broker's instruments, with the look-ups that every order needs. No look-up walks through the list. */
export interface InstrumentList<Instrument> {
  /** In the order of the file. */
  readonly rows: readonly Instrument[];
  /** Answers at once, while the first use of `rows` may have to index the list. */
  readonly isEmpty: boolean;
  /** The first row of that symbol. */
  bySymbol(symbol: TradingSymbol): Instrument | undefined;
  /** The first row with that id; a number and its text are the same id. */
  byId(id: InstrumentId | null | undefined): Instrument | undefined;
  /** The first row that has this name at the broker. */
  byBrokerSymbol(symbol: string): Instrument | undefined;
  /** All rows of one contract, in the order of the file. `expiry` is written as in a symbol: "28AUG2025". */
  ofContract(underlying: string, expiry: string): readonly Instrument[];
  /** The broker's id of the row. */
  idOf(row: Instrument): InstrumentId;
  /** The program's own name of the row. */
  symbolOf(row: Instrument): TradingSymbol;
  /** The row's name at the broker. */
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
  /** For the puts: the limit of a price check, the width of a price action's band. */
  lowerBound: string;
  /** Price difference: the strikes of both legs, "24500-NIFTY". */
  ceStrike: string;
  peStrike: string;
  /** Price difference: the ids of both legs; 0 while unknown. */
  ceInstrumentId: InstrumentId;
  peInstrumentId: InstrumentId;
  diffType: string;
  difference: string;
  /** The price difference between the legs after the rule has last moved to another strike. */
  currentDifference?: number;
  /** Price difference: the underlying; empty for the selected one. */
  instrumentName: string;
  /** While a saved rule is edited: the strikes under which it is stored. Otherwise "0". */
  oldCeStrike: string;
  oldPeStrike: string;
  /** Range check: strike offsets such as "OTM+2". */
  from?: string;
  to?: string;
  /** The rule has been saved. */
  isDisabled?: boolean;
  /** Check, action and range check: what was saved last, and for which contract (DDMONYYYY). */
  submitted?: PriceRuleValues & { underlying: string; expiry: string };
  errors: Record<string, string>;
}

export type PriceRuleValues = Pick<
  PriceRuleRow,
  'selectedRollingOption' | 'upperBound' | 'lowerBound' | 'from' | 'to'
>;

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

/** The HTTP proxy of an account; without a host the account has none. */
export interface ProxyConfig {
  host: string;
  port: number | string;
  username: string;
  password: string;
}

/** Session record of a Greek login. */
export interface GreekExtraData {
  sessionId?: string;
  /** The Greek user id. */
  gscid?: string;
  /** The client's id, which orders and funds name. */
  gcid?: string;
  /** Port of the price stream. */
  Apollo_Port?: number | string;
  /** Port of the order stream. */
  Iris_Port?: number | string;
  cCategory?: string;
}

/** The session of one account at its broker. */
export interface TokenData {
  /** Base address of the trading API for this session. */
  interactive_url?: string;
  /** The credential of every trading call. */
  interactive_token?: string;
  /** The credential of the market-data feed. */
  market_token?: string;
  /**
   * The second session value: XTS access token, AngelOne and Kambala refresh token, Kotak session id.
   */
  sid?: string;
  /** Which order-update server serves a Kotak account. */
  hsServerId?: string;
  /** The login gives a record, the account service keeps it as JSON text. */
  extra_data?: GreekExtraData | string;
  /** The user's own token at the account service; paper trading only. */
  access_token?: string;
  serverId?: string;
}

/** A flag that the account service keeps as 0 or 1. */
type Flag = number | boolean | null;

/** One account at a broker, as the account service keeps it. */
export interface BrokerAccount {
  /** -1 for paper trading. */
  id: number;
  /** Key of `BrokerServerMapper`. */
  brokerServer: string;
  brokerName: BrokersAlias;
  /** "primary" on the primary account. */
  role?: string;
  /** The user's own name for the account. */
  tag?: string | null;
  /** The present session; absent without one. */
  token?: TokenData | null;

  interactiveUserId?: string;
  /** Kotak: the mobile number. */
  marketUserId?: string;
  client_code?: string;
  /** The client codes that `client_code` can be chosen from. */
  client_code_list?: string[];

  InteractiveUrl?: string;
  InteractiveApiKey?: string;
  InteractiveSecretKey?: string;
  /** Kambala: the page on which the user allows the login. */
  MarketUrl?: string;
  MarketApiKey?: string;
  MarketSecretKey?: string;
  proxyConfig?: ProxyConfig | null;

  isDealer?: Flag;
  isClient?: Flag;
  /** Direct market access: the broker knows the client by the session. */
  isDealerClient?: Flag;
  /** 0: requests that modify or cancel an order have to name the client. */
  isInvestorClient?: Flag;
  /** The broker is asked for the funds of `client_code` instead of those of the user. */
  isBalanceForClient?: Flag;
  /** The price packets follow record layout 4. */
  isBinaryV4?: Flag;
  /** The price packets of the older layout carry 64-bit quantities. */
  isBinaryUpdated?: Flag;

  /** 1: a family account that is enabled. */
  copyTradeStatus?: Flag;
  /** The family copies all fills of the primary, also those of the program's own orders. */
  isDirectCopy?: Flag;
  /** A copy of less than one lot is placed as one lot instead of being left out. */
  thirdPartyLowerCopy?: Flag;
  /** The factor between the primary's quantity and that of a copy. */
  multiplier?: number | null;
  /** The multiplier for NIFTY. Where it is missing or 0, `multiplier` applies. */
  nifty_multiplier?: number | null;
  /** The multiplier for SENSEX. Where it is missing or 0, `multiplier` applies. */
  sensex_multiplier?: number | null;
  /** By how many strikes copied orders are shifted. */
  copy_to?: number | null;
  /** The most orders in one second; no limit when missing or 0. */
  rate_limit?: number | null;
  /** Loss and profit, in rupees, at which the account exits all its positions. */
  sl?: number | null;
  target?: number | null;

  isPaperTrade?: boolean;
  /** "PaperTrade" while a real account stands in for paper trading. */
  tempName?: typeof BrokersAlias.PAPERTRADE;
  /** The account's own id, kept while `id` is that of paper trading. */
  masterId?: number;

  /** This field and those below are read only by a login. */
  password?: string;
  /** The code that the user typed. */
  totp?: string;
  /** The secret from which codes are made. */
  totp_secret?: string;
  /** The XTS access token that the broker gives in return for a one-time code. */
  accessToken?: string;
  /** The program logs in by itself: AngelOne's session is renewed without a code; the page opens the price session. */
  is_preload?: boolean;
  request_token?: string;
  checksum?: string;
  /** Kambala: what its login page gave when it returned to the program. */
  payload?: { code: string; checksum: string };
}

type ShownField =
  | 'id'
  | 'role'
  | 'tag'
  | 'brokerName'
  | 'interactiveUserId'
  | 'marketUserId'
  | 'client_code'
  | 'copyTradeStatus';

/** An account as the side windows know it. The type takes no whole account, so that no secrets reach those windows. */
export type ShownAccount = Pick<BrokerAccount, ShownField> & {
  [Kept in Exclude<keyof BrokerAccount, ShownField>]?: never;
};

export type BrokerServerKey =
  | 'XTS-Morvel'
  | 'XTS-JainamA'
  | 'XTS-Jainam'
  | 'XTS-JainamC'
  | 'XTS-JainamD'
  | 'XTS-Other'
  | 'XTS-OtherTOTP'
  | 'Multitrade-JainamC'
  | 'XTS-AcAgarwal'
  | 'XTS-JMFinance'
  | 'XTS-NirmalBang'
  | 'XTS-Ajmera'
  | 'XTS-Investeria'
  | 'XTS-Junomoneta'
  | 'XTS-IBullsSecurities'
  | 'XTS-ChoiceIndia'
  | 'XTS-Parasmani'
  | 'XTS-PureBroking'
  | 'XTS-IIFL'
  | 'XTS-ArhamShare'
  | 'XTS-ShareIndia'
  | 'Morvel-Greek'
  | 'Greek-Other'
  | 'Upstox'
  | 'Kotak'
  | 'AngleOne'
  | 'Zerodha'
  | 'Kambala';

/** The primary account's session, together with the fields that name the user at the broker. */
export interface XtsMarketSession extends TokenData {
  market_url?: string;
  client_code?: string;
  marketUserId?: string;
  interactiveUserId?: string;
  interactiveApiKey?: string;
}

/** A strike to which a position may be moved. */
export interface MoveToStrike {
  tradingSymbol: string;
  instrumentId: InstrumentId;
}

/** One option position of one account, in the same words for every broker. */
export interface PositionsStoryRow {
  /** The underlying. */
  instrument: string;
  /** DDMONYYYY. */
  expiry: string;
  derivativeType: 'CE' | 'PE';
  /** A whole number as text, and compared as text. */
  strikePrice: string;
  tradingSymbol: string;
  /** The option's id at the account's own broker. */
  instrumentId: InstrumentId;
  /** The option's id at the primary's broker, whose prices value the row; 0 or absent if that broker lacks it. */
  marketFeedId?: InstrumentId;
  /** Above 0 long, below 0 short, 0 flat. */
  netQuantity: number;
  /** All units that were bought, carried in and today, not only those that are closed. */
  closedBuyQuantity: number;
  /** All units that were sold, carried in and today. */
  closedSellQuantity: number;
  avgBuyPrice: number;
  avgSellPrice: number;
  /** The average price of the open side; 0 when flat. */
  openTradePrice: number;
  /** Profit of a closed position, in rupees. While any of it is open this is 0, also for the part that is closed. */
  realizedMtm: number;
  /** The broker's own word for the exchange segment. */
  exchangeSegment: string;
  /** The option one strike further out of the money. This field and those below are empty when the row is flat. */
  moveAwayTradingSymbol: string;
  moveAwayInstrumentId: InstrumentId;
  /** The option one strike nearer the money. */
  closeAwayTradingSymbol: string;
  closeAwayInstrumentId: InstrumentId;
  moveToStrikes: MoveToStrike[];
}

/** One column of the accounts table in the broker positions window. */
export interface BrokerColumnSetting {
  field: string;
  headerName: string;
  /** Percentage of the table's width. */
  width: string;
  hide: boolean;
}

/** Which totals the summary bar of the broker positions window shows. */
export interface BrokerSummarySettings {
  showTotalMultiplier: boolean;
  showNetQty: boolean;
  showSell: boolean;
  showBuy: boolean;
  showTotalAvgVal: boolean;
  showTurnOver: boolean;
  showTotalPosValue: boolean;
  showPosValueCE: boolean;
  showPosValuePE: boolean;
  showPosValueDiff: boolean;
}
