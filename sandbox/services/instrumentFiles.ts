import dayjs from 'dayjs';
import type {
  AngleOneInstrument,
  ContractExpirations,
  GreekInstrument,
  KambalaInstrument,
  KotakInstrument,
  MultiTradeInstrument,
  UpstoxInstrument,
  XtsInstrument,
  ZerodhaInstrument,
} from '../../src/model';
import { type Answer, failure, type Handler, type Service, serviceOf } from '../http/service';
import type { Contract } from '../market/contracts';
import type { Market } from '../market/market';
import { refuseUnless } from '../refusal';

export const instrumentKeys = {
  id: 'SANDBOXINSTRUMENTS20',
  secret: 'sandbox-instrument-files-secret-40-signs',
};

const expiryText = ({ expiryDay, underlying }: Contract): string =>
  `${dayjs(expiryDay).format('YYYY-MM-DD')}T${underlying.expiryTime}`;

const contractExpirations = (contracts: readonly Contract[]): ContractExpirations => {
  const expirations: ContractExpirations = {};
  for (const contract of contracts) {
    const { name, lotSize, freezeQuantity } = contract.underlying;
    expirations[name] ??= [];
    const expiry = expiryText(contract);
    if (expirations[name].at(-1)?.expiry === expiry) continue;
    expirations[name].push({ expiry, LotSize: String(lotSize), FreezeQty: String(freezeQuantity) });
  }
  return expirations;
};

const xtsRow = (contract: Contract): XtsInstrument => ({
  Name: contract.underlying.name,
  ContractExpiration: expiryText(contract),
  StrikePrice: contract.strike,
  ExchangeSegment: `${contract.underlying.exchange}FO`,
  ExchangeInstrumentID: contract.ids.xts,
  displayName: contract.symbols.xts,
});

const multiTradeRow = (contract: Contract): MultiTradeInstrument => ({
  symbol: contract.underlying.name,
  expiry_date: contract.expiryWord,
  option_type: contract.type,
  strike_price: contract.strike.toFixed(2),
  security_id: contract.ids.multitrade,
  security_description: contract.symbols.multitrade,
});

/** A moment of the last trading day that falls on that day in India and in London. */
const onExpiryDay = ({ expiryDay }: Contract): number =>
  Date.UTC(expiryDay.getFullYear(), expiryDay.getMonth(), expiryDay.getDate(), 9);

const upstoxRow = (contract: Contract): UpstoxInstrument => ({
  name: contract.underlying.name,
  expiry: onExpiryDay(contract),
  strike_price: contract.strike,
  instrument_type: contract.type,
  instrument_key: String(contract.ids.Upstox),
  trading_symbol: `${contract.underlying.name} ${contract.strike} ${contract.type} ${dayjs(contract.expiryDay).format('DD MMM YY').toUpperCase()}`,
});

/** The National Stock Exchange counts seconds from the start of 1980 in India. */
const start1980 = 315_513_000;

const kotakRow = (contract: Contract): KotakInstrument => {
  const day = dayjs(contract.expiryDay).format('DDMMMYY').toUpperCase();
  return {
    pSymbolName: contract.underlying.name,
    pScripRefKey: `${contract.underlying.name}${day}${contract.strike.toFixed(2)}${contract.type}`,
    pOptionType: contract.type,
    'dStrikePrice;': contract.strike * 100,
    'lExpiryDate ': onExpiryDay(contract) / 1000 - (contract.underlying.exchange === 'NSE' ? start1980 : 0),
    pSymbol: contract.ids.Kotak,
    pTrdSymbol: contract.symbols.Kotak,
  };
};

const angelOneRow = (contract: Contract): AngleOneInstrument => ({
  name: contract.underlying.name,
  expiry: contract.expiryWord,
  expiryDt: dayjs(contract.expiryDay).format('YYYY-MM-DD'),
  symbol: contract.symbols.AngleOne,
  strike: (contract.strike * 100).toFixed(6),
  strikePrice: contract.strike,
  token: String(contract.ids.AngleOne),
});

const zerodhaRow = (contract: Contract): ZerodhaInstrument => ({
  name: contract.underlying.name,
  expiry: dayjs(contract.expiryDay).format('YYYY-MM-DD'),
  strike: contract.strike,
  instrument_type: contract.type,
  instrument_token: contract.ids.Zerodha,
  tradingsymbol: contract.symbols.Zerodha,
});

const greekRow = (contract: Contract): GreekInstrument => ({
  Symbol: contract.underlying.name,
  ExpiryDate: contract.expiryWord,
  Description: contract.symbol,
  ExchangeToken: contract.ids.Greek,
});

const kambalaRow = (contract: Contract): KambalaInstrument => ({
  ...greekRow(contract),
  ExchangeToken: contract.ids.Kambala,
  TradingSymbol: contract.symbols.Kambala,
});

/** By day and name, because every market lists the same contracts on a day, and a test opens many markets. */
const made = new Map<string, Answer>();

/** The store of the nine instrument files. Each is made when a day first asks for it. */
export const instrumentFiles = (market: Market): Service => {
  const files: Record<string, () => unknown> = {
    index_contract_expirations: () => contractExpirations(market.contracts),
    weekly_instruments: () => market.contracts.map(xtsRow),
    multi_trade_response_data: () => market.contracts.map(multiTradeRow),
    filtered_output: () => market.contracts.map(upstoxRow),
    kotak_combined_filtered_data: () => market.contracts.map(kotakRow),
    angleOne_filtered_data: () => market.contracts.map(angelOneRow),
    zerodha_filtered_data: () => market.contracts.map(zerodhaRow),
    greek_filtered_data: () => market.contracts.map(greekRow),
    kambala_filtered_data: () => market.contracts.map(kambalaRow),
  };

  const answer =
    (name: string, make: () => unknown): Handler =>
    (request) => {
      const isKnown =
        request.header('x-api-key') === instrumentKeys.id &&
        request.header('x-api-secret') === instrumentKeys.secret;
      refuseUnless(isKnown, 'Access denied', 403);
      const key = `${market.day} ${name}`;
      const file = made.get(key) ?? { status: 200, text: Buffer.from(JSON.stringify(make())) };
      made.set(key, file);
      return file;
    };

  return serviceOf(
    'instruments',
    Object.fromEntries(
      Object.entries(files).map(([name, make]) => [`GET /${name}.json`, answer(name, make)]),
    ),
    (message, status = 400) => failure(status, message),
  );
};
