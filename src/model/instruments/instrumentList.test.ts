import { describe, expect, it } from 'vitest';
import {
  angleOneFormat,
  greekFormat,
  IndexedInstruments,
  type InstrumentFormat,
  kambalaFormat,
  kotakFormat,
  multiTradeFormat,
  upstoxFormat,
  xtsFormat,
  zerodhaFormat,
} from './instrumentList';

const SYMBOL = 'NIFTY 28AUG2025 CE 24500';

const call = <Instrument>(
  format: InstrumentFormat<Instrument>,
  row: Instrument,
  id: number | string,
  brokerSymbol: string,
) => ({ format: format as InstrumentFormat<unknown>, row, id, brokerSymbol });

describe.each([
  call(
    xtsFormat,
    {
      Name: 'NIFTY',
      ContractExpiration: '2025-08-28T14:30:00',
      StrikePrice: 24500,
      ExchangeSegment: 2,
      ExchangeInstrumentID: 46521,
      displayName: SYMBOL,
    },
    46521,
    SYMBOL,
  ),
  call(
    multiTradeFormat,
    {
      symbol: 'NIFTY',
      expiry_date: '28AUG2025',
      option_type: 'CE',
      strike_price: '24500.00',
      security_id: '46521',
      security_description: 'NIFTY28AUG2025CE24500',
    },
    46521,
    'NIFTY28AUG2025CE24500',
  ),
  call(
    upstoxFormat,
    {
      name: 'NIFTY',
      expiry: 1756405799000,
      strike_price: 24500,
      instrument_type: 'CE',
      instrument_key: 'NSE_FO|46521',
      trading_symbol: 'NIFTY 24500 CE 28 AUG 25',
    },
    'NSE_FO|46521',
    'NIFTY 24500 CE 28 AUG 25',
  ),
  call(
    kotakFormat,
    {
      pSymbolName: 'NIFTY',
      pScripRefKey: 'NIFTY28AUG2524500.00CE',
      pOptionType: 'CE',
      'dStrikePrice;': 2450000,
      'lExpiryDate ': 1440858600,
      pSymbol: '46521',
      pTrdSymbol: 'NIFTY25AUG24500CE',
    },
    46521,
    'NIFTY25AUG24500CE',
  ),
  call(
    angleOneFormat,
    {
      name: 'NIFTY',
      expiry: '28AUG2025',
      expiryDt: '2025-08-28',
      symbol: 'NIFTY28AUG2524500CE',
      strike: '2450000.000000',
      strikePrice: 24500,
      token: '46521',
    },
    46521,
    'NIFTY28AUG2524500CE',
  ),
  call(
    zerodhaFormat,
    {
      name: 'NIFTY',
      expiry: '2025-08-28',
      strike: 24500.0,
      instrument_type: 'CE',
      instrument_token: 11909378,
      tradingsymbol: 'NIFTY25AUG24500CE',
    },
    11909378,
    'NIFTY25AUG24500CE',
  ),
  call(
    greekFormat,
    { Symbol: 'NIFTY', ExpiryDate: '28AUG2025', Description: SYMBOL, ExchangeToken: 46521 },
    46521,
    SYMBOL,
  ),
  call(
    kambalaFormat,
    {
      Symbol: 'NIFTY',
      ExpiryDate: '28AUG2025',
      Description: SYMBOL,
      ExchangeToken: '46521',
      TradingSymbol: 'NIFTY28AUG25C24500',
    },
    46521,
    'NIFTY28AUG25C24500',
  ),
])('a broker whose own symbol is $brokerSymbol', ({ format, row, id, brokerSymbol }) => {
  it('is found by each of its names, with the fields that are read', () => {
    const list = new IndexedInstruments(format, [{ ...(row as object), lot_size: 75 }]);
    expect(list.bySymbol(SYMBOL)).toEqual(row);
    expect(list.byId(id)).toEqual(row);
    expect(list.byId(String(id))).toEqual(row);
    expect(list.byBrokerSymbol(brokerSymbol)).toEqual(row);
    expect(list.ofContract('NIFTY', '28AUG2025')).toEqual([row]);
    expect(list.ofContract('NIFTY', '04SEP2025')).toEqual([]);
  });
});

it('takes the first of several matches and leaves out rows that are no options', () => {
  const option = { Symbol: 'NIFTY', ExpiryDate: '28AUG2025', Description: SYMBOL };
  const list = new IndexedInstruments(greekFormat, [
    null as never,
    { ExchangeToken: 7 } as never,
    { ...option, ExchangeToken: null } as never,
    { ...option, ExchangeToken: 1 },
    { ...option, ExchangeToken: 2 },
  ]);
  expect(list.rows).toHaveLength(2);
  expect(list.bySymbol(SYMBOL)?.ExchangeToken).toBe(1);
  expect(list.byBrokerSymbol(SYMBOL)?.ExchangeToken).toBe(1);
  expect(list.byId(7)).toBeUndefined();
  expect(list.byId(undefined)).toBeUndefined();
  expect(list.byId(0)).toBeUndefined();
});
