import type {
  AngleOneInstrument,
  GreekInstrument,
  InstrumentId,
  InstrumentList,
  KambalaInstrument,
  KotakInstrument,
  MultiTradeInstrument,
  TradingSymbol,
  UpstoxInstrument,
  XtsInstrument,
  ZerodhaInstrument,
} from '../records';
import { contractOf, convertTradingSymbol, wordOfDay } from './symbols';

/** How one broker's instrument file is read. */
export interface InstrumentFormat<Instrument> {
  /** The fields that the program reads; files may hold many more. */
  keep(row: Instrument): Instrument;
  symbolOf(row: Instrument): TradingSymbol;
  id: keyof Instrument;
  /** The field with the instrument's name at the broker. */
  brokerSymbol: keyof Instrument;
}

export const xtsFormat: InstrumentFormat<XtsInstrument> = {
  keep: ({ Name, ContractExpiration, StrikePrice, ExchangeSegment, ExchangeInstrumentID, displayName }) => ({
    Name,
    ContractExpiration,
    StrikePrice,
    ExchangeSegment,
    ExchangeInstrumentID,
    displayName,
  }),
  symbolOf: (row) => row.displayName,
  id: 'ExchangeInstrumentID',
  brokerSymbol: 'displayName',
};

export const multiTradeFormat: InstrumentFormat<MultiTradeInstrument> = {
  keep: ({ symbol, expiry_date, option_type, strike_price, security_id, security_description }) => ({
    symbol,
    expiry_date,
    option_type,
    strike_price,
    security_id,
    security_description,
  }),
  symbolOf: (row) =>
    `${row.symbol} ${row.expiry_date} ${row.option_type} ${Math.trunc(Number(row.strike_price))}`,
  id: 'security_id',
  brokerSymbol: 'security_description',
};

export const upstoxFormat: InstrumentFormat<UpstoxInstrument> = {
  keep: ({ name, expiry, strike_price, instrument_type, instrument_key, trading_symbol }) => ({
    name,
    expiry,
    strike_price,
    instrument_type,
    instrument_key,
    trading_symbol,
  }),
  symbolOf: (row) => convertTradingSymbol(row.trading_symbol),
  id: 'instrument_key',
  brokerSymbol: 'trading_symbol',
};

export const kotakFormat: InstrumentFormat<KotakInstrument> = {
  keep: (row) => ({
    pSymbolName: row.pSymbolName,
    pScripRefKey: row.pScripRefKey,
    pOptionType: row.pOptionType,
    'dStrikePrice;': row['dStrikePrice;'],
    'lExpiryDate ': row['lExpiryDate '],
    pSymbol: row.pSymbol,
    pTrdSymbol: row.pTrdSymbol,
  }),
  symbolOf: (row) => {
    const [, dayAndMonth, year] = row.pScripRefKey.match(/(\d{2}[A-Z]{3})(\d{2})/) ?? [];
    const strike = Math.round(Number(row['dStrikePrice;']) / 100);
    return `${row.pSymbolName} ${dayAndMonth}20${year} ${row.pOptionType} ${strike}`;
  },
  id: 'pSymbol',
  brokerSymbol: 'pTrdSymbol',
};

export const angleOneFormat: InstrumentFormat<AngleOneInstrument> = {
  keep: ({ name, expiry, expiryDt, symbol, strike, strikePrice, token }) => ({
    name,
    expiry,
    expiryDt,
    symbol,
    strike,
    strikePrice,
    token,
  }),
  symbolOf: (row) =>
    `${row.name} ${row.expiry} ${row.symbol.slice(-2)} ${Math.round(Number(row.strike) / 100)}`,
  id: 'token',
  brokerSymbol: 'symbol',
};

export const zerodhaFormat: InstrumentFormat<ZerodhaInstrument> = {
  keep: ({ name, expiry, strike, instrument_type, instrument_token, tradingsymbol }) => ({
    name,
    expiry,
    strike,
    instrument_type,
    instrument_token,
    tradingsymbol,
  }),
  symbolOf: (row) =>
    `${row.name} ${wordOfDay(row.expiry)} ${row.instrument_type} ${Math.round(Number(row.strike))}`,
  id: 'instrument_token',
  brokerSymbol: 'tradingsymbol',
};

export const greekFormat: InstrumentFormat<GreekInstrument> = {
  keep: ({ Symbol: underlying, ExpiryDate, Description, ExchangeToken }) => ({
    Symbol: underlying,
    ExpiryDate,
    Description,
    ExchangeToken,
  }),
  symbolOf: (row) => row.Description,
  id: 'ExchangeToken',
  brokerSymbol: 'Description',
};

export const kambalaFormat: InstrumentFormat<KambalaInstrument> = {
  keep: (row) => ({ ...greekFormat.keep(row), TradingSymbol: row.TradingSymbol }),
  symbolOf: (row) => row.Description,
  id: 'ExchangeToken',
  brokerSymbol: 'TradingSymbol',
};

/** The form in which ids are compared: a number and its text are the same id. */
const idKey = (id: unknown): InstrumentId => {
  const number = Number(id ?? 0);
  return Number.isNaN(number) ? String(id) : number;
};

/** An instrument list that grows part by part. A look-up indexes the parts that `indexNextPart` has not reached. */
export class IndexedInstruments<Instrument> implements InstrumentList<Instrument> {
  readonly #rows: Instrument[] = [];
  readonly #waitingParts: (readonly Instrument[])[] = [];
  readonly #format: InstrumentFormat<Instrument>;
  readonly #bySymbol = new Map<TradingSymbol, Instrument>();
  readonly #byId = new Map<InstrumentId, Instrument>();
  readonly #byContract = new Map<string, Instrument[]>();
  #byBrokerSymbol: Map<string, Instrument> | undefined;

  constructor(format: InstrumentFormat<Instrument>, rows: readonly Instrument[] = []) {
    this.#format = format;
    this.add(rows);
  }

  add(part: readonly Instrument[]): void {
    this.#waitingParts.push(part);
  }

  /** Indexes one part, and tells whether another one waits. */
  indexNextPart(): boolean {
    for (const row of this.#waitingParts.shift() ?? []) {
      try {
        this.#addRow(this.#format.keep(row));
      } catch {
        // A row without the texts that make up its symbol is no option. The other rows still count.
      }
    }
    return this.#waitingParts.length > 0;
  }

  #indexAll(): void {
    while (this.#waitingParts.length > 0) this.indexNextPart();
  }

  #addRow(row: Instrument): void {
    const id = this.idOf(row);
    // Callers write 0 for an id that they do not know: it must not lead to an option.
    if (!id) return;
    const symbol = this.#format.symbolOf(row);
    const contract = contractOf(symbol);

    this.#rows.push(row);
    if (!this.#bySymbol.has(symbol)) this.#bySymbol.set(symbol, row);
    if (!this.#byId.has(id)) this.#byId.set(id, row);
    const listed = this.#byContract.get(contract);
    if (listed) listed.push(row);
    else this.#byContract.set(contract, [row]);
  }

  get isEmpty(): boolean {
    return this.#rows.length === 0 && this.#waitingParts.every((part) => part.length === 0);
  }

  get rows(): readonly Instrument[] {
    this.#indexAll();
    return this.#rows;
  }

  bySymbol(symbol: TradingSymbol): Instrument | undefined {
    this.#indexAll();
    return this.#bySymbol.get(symbol);
  }

  byId(id: InstrumentId | null | undefined): Instrument | undefined {
    this.#indexAll();
    return id === null || id === undefined ? undefined : this.#byId.get(idKey(id));
  }

  byBrokerSymbol(symbol: string): Instrument | undefined {
    // Built at the first question, because most brokers' lists are never searched by these names.
    this.#byBrokerSymbol ??= new Map(this.rows.toReversed().map((row) => [this.brokerSymbolOf(row), row]));
    return this.#byBrokerSymbol.get(symbol);
  }

  ofContract(underlying: string, expiry: string): readonly Instrument[] {
    this.#indexAll();
    return this.#byContract.get(`${underlying} ${expiry}`) ?? [];
  }

  idOf(row: Instrument): InstrumentId {
    return idKey(row[this.#format.id]);
  }

  symbolOf(row: Instrument): TradingSymbol {
    return this.#format.symbolOf(row);
  }

  brokerSymbolOf(row: Instrument): string {
    return String(row[this.#format.brokerSymbol]);
  }
}
