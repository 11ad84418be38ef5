import { expect, it } from 'vitest';
import { extractBrokerFromMessage } from './noticeBroker';

it.each([
  ['Broker AB123 is not connected', undefined, 'AB123'],
  ['No data found for  XY-9.', undefined, 'XY-9'],
  ['Mismatch found in secondary broker AB123 for reconciliation', undefined, 'AB123'],
  ['1 Positions mismatch found for AB123. NIFTY 11AUG2026 CE 24500: press', undefined, 'AB123'],
  ['Multiplier calculated and updated for broker AB123', undefined, 'AB123'],
  ['AB123 has no open positions', undefined, 'AB123'],
  ['AB123 : SELL Order Failed', undefined, 'AB123'],
  ['SL Triggered for the position at kotak', undefined, 'Kotak'],
  ['Positions for all refreshed', undefined, undefined],
  ['Broker AB123 is not connected', ' 42 ', '42'],
  ['Order placed', '  ', undefined],
])('finds in "%s" given %s: %s', (message, brokerId, label) => {
  expect(extractBrokerFromMessage(message, brokerId)).toBe(label);
});
