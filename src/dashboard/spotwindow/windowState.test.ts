import { expect, it } from 'vitest';
import { changeWindow, stateOfAddress, type WindowChange, type WindowState } from './windowState';

const onBankNifty = stateOfAddress('?initialTab=1&selectedSymbol=BANKNIFTY');
const three: WindowChange = { layout: '1*3' };
const two: WindowChange = { layout: '1*2' };

it('opens on the table and on NIFTY when its address makes no sense', () => {
  expect(stateOfAddress('?initialTab=abc&selectedSymbol=HAL')).toMatchObject({ tab: 0, panes: ['NIFTY'] });
});

it.each<[WindowChange[], Partial<WindowState>]>([
  [[two], { panes: ['BANKNIFTY', 'NIFTY'], resets: 1 }],
  [[three], { panes: ['NIFTY', 'SENSEX', 'BANKNIFTY'] }],
  [[{ pane: 0, symbol: 'NIFTY' }, two], { panes: ['NIFTY', 'SENSEX'], resets: 2 }],
  [
    [two, { pane: 0, symbol: 'SENSEX' }],
    { layout: '1*2', panes: ['SENSEX', 'NIFTY'], selectedSymbol: 'SENSEX' },
  ],
  [[two, { pane: 1, symbol: 'SENSEX' }, { layout: '1' }], { panes: ['BANKNIFTY'] }],
  [[three, { start: { theme: 'light' } }], { layout: '1*3', theme: 'light', tab: 1 }],
  [[three, { start: { selectedSymbol: 'FINNIFTY' as never } }], { layout: '1', panes: ['NIFTY'] }],
  [
    [{ pane: 0, timeframe: '5 minutes' }, three, { start: { initialTab: 0 } }],
    { tab: 0, layout: '1', panes: ['BANKNIFTY'], timeframes: ['5 minutes', '1 minute', '1 minute'] },
  ],
])('follows %j', (changes, state) => {
  expect(changes.reduce(changeWindow, onBankNifty)).toMatchObject(state);
});
