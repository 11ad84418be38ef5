// @vitest-environment jsdom

import { act, fireEvent, screen } from '@testing-library/react';
import { useState } from 'react';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { openPage } from '../../dashboard/testing/openPage';
import { stopOrderPlacementKey } from '../../execution';
import { sideOrdersOf } from '../../execution/underway';
import { quoteKey } from '../../marketdata';
import { type BrokerAccount, positionsStoryKey, storedOrderQuantity, type UserSettings } from '../../model';
import { setLocalStorageData } from '../../model/page';
import { storedMovedStrike } from '../../orderupdates';
import { positionOf } from '../../rules/testing/positions';
import { MoveToCustomStrike } from './cells/MoveToCustomStrike';
import { PositionActions } from './cells/PositionActions';
import { MoveAway, MoveClose } from './cells/shiftCells';
import { OpenPositionPopover } from './OpenPositionPopover';
import type { PositionMode } from './PositionPopover';
import { buildPositionGridRows } from './positionRows';

const { buy, sell, placeLegs, ids } = vi.hoisted(() => ({
  buy: vi.fn(),
  sell: vi.fn(),
  placeLegs: vi.fn(),
  ids: new Map<string, number>(),
}));
vi.mock('../../execution/page', async (original) => ({
  ...(await original<typeof import('../../execution/page')>()),
  useCustomBuy: () => ({ mutateAsync: buy }),
  useCustomSell: () => ({ mutateAsync: sell }),
  useExitMultiplePositions: () => ({ mutateAsync: placeLegs }),
}));
vi.mock('../../model/page', async (original) => ({
  ...(await original<typeof import('../../model/page')>()),
  getExchangeId: async (symbol: string) => ids.get(symbol),
}));
vi.mock('../../model/history/noticeHistory', () => ({ saveErrorNotification: vi.fn() }));
vi.mock('../../model/instruments/instrumentFiles', () => {
  const contract = { expiry: '2026-08-18T14:30:00', LotSize: 65, FreezeQty: 1800 };
  return { getInstrumentData: async () => ({ indexContractExpirations: { NIFTY: [contract] } }) };
});

const position = positionOf('NIFTY 18AUG2026 CE 24500', -130, {
  // The id at another broker than that of the feed.
  instrumentId: 9_000_001,
  moveAwayTradingSymbol: 'NIFTY 18AUG2026 CE 24550',
  closeAwayTradingSymbol: 'NIFTY 18AUG2026 CE 24450',
});
const [row] = buildPositionGridRows([position], 'Sold', false);

const Row = () => {
  const [isSeen, setIsSeen] = useState(true);
  return (
    <>
      <button type="button" onClick={() => setIsSeen(!isSeen)}>
        Scroll
      </button>
      {isSeen && (
        <>
          <PositionActions data={row!} />
          <MoveAway data={row!} />
          <MoveClose data={row!} />
        </>
      )}
    </>
  );
};

let page: Awaited<ReturnType<typeof openPage>>;
let answer: () => void;
const open = async (settings: UserSettings = {}) => {
  page = await openPage(<Row />, { settings, accounts: [{ id: 1, role: 'primary' }] });
  page.cache.setQueryData(positionsStoryKey(1), { data: [position] });
};
const press = (name: string) => act(async () => fireEvent.click(screen.getByRole('button', { name })));

beforeEach(() => {
  const answered = new Promise<void>((resolve) => {
    answer = resolve;
  });
  buy.mockReturnValue(answered);
  placeLegs.mockReturnValue(answered);
  ids.clear();
});
afterEach(() => {
  page.close();
  localStorage.clear();
  vi.clearAllMocks();
});

it('a button stays paused while its row is out of view', async () => {
  await open({ order_action_cooldown: 600 });
  answer();
  await press('Exit 1/2');
  await press('Scroll');
  await press('Scroll');
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Exit 1' }).disabled).toBe(true);
  await press('Exit 1/2');
  expect(buy).toHaveBeenCalledTimes(1);
});

it('says which press the delay has swallowed, but not of a double click', async () => {
  const time = vi.spyOn(performance, 'now');
  onTestFinished(() => time.mockRestore());
  await open({ order_action_cooldown: 600 });
  await press('Exit 1/2');
  await press('Exit 1/2');
  const notice = /"Exit NIFTY 18AUG2026 CE 24500" was not carried out/;
  expect(screen.queryByText(notice)).toBeNull();
  time.mockReturnValue(performance.now() + 2000);
  await press('Exit 1/2');
  screen.getByText(notice);
  expect(buy).toHaveBeenCalledTimes(1);
});

it('orders nothing by a button whose quantity is 0', async () => {
  await open();
  act(() => page.stores.orders.setOrderQuantity(0));
  await press('Exit 0');
  await press('Move Away 0');
  screen.getByText('Nothing is ordered: the quantity was 0');
  expect([buy, placeLegs].flatMap(({ mock }) => mock.calls)).toEqual([]);
});

/** Halves the position, as a stop loss does. */
let showHalf: () => void;
const Popover = () => {
  const [isOpen, setIsOpen] = useState(false);
  const [shown, setShown] = useState(row!);
  const [mode, setMode] = useState<PositionMode>('buy');
  showHalf = () => setShown(buildPositionGridRows([{ ...position, netQuantity: -65 }], 'Sold', false)[0]!);
  const props = { anchor: document.body, mode, setMode, onExit: vi.fn(), onClose: vi.fn() };
  if (isOpen) return <OpenPositionPopover {...props} row={shown} />;
  return (
    <button type="button" onClick={() => setIsOpen(true)}>
      F1
    </button>
  );
};

it('shows what it orders: whole lots of its own option, whatever contract is selected', async () => {
  setLocalStorageData(storedOrderQuantity, 20);
  const cells = [<PositionActions key="cell" data={row!} />, <Popover key="popover" />];
  page = await openPage(cells, { accounts: [{ id: 1, role: 'primary' }] });
  await press('Exit 65');
  await press('F1');
  expect(screen.getByRole<HTMLInputElement>('spinbutton').value).toBe('65');
  await press('Place order');
  expect(buy.mock.calls).toMatchObject([[{ exitQty: 65 }], [{ exitQty: 65 }]]);
});

describe('a key on which he types all that there is, more than he may order', () => {
  beforeEach(async () => {
    page = await openPage(<Popover />, {
      settings: { max_quantity: 65 },
      accounts: [{ id: 1, role: 'primary' }],
    });
    await press('F1');
    fireEvent.change(screen.getByRole('spinbutton'), { target: { value: '130' } });
  });

  it('closes it', async () => {
    await press('Place order');
    expect(buy.mock.calls).toMatchObject([[{ exitQty: 130, isExit: true }]]);
  });

  it('closes what is left of it, and turns nothing round, where a stop loss has closed a part meanwhile', async () => {
    act(showHalf);
    await press('Place order');
    expect(buy.mock.calls).toMatchObject([[{ exitQty: 65, isExit: true }]]);
  });

  it('sells none of it once he has pressed the key for that', async () => {
    fireEvent.keyDown(screen.getByRole('spinbutton'), { key: 'F2' });
    await press('Place order');
    await screen.findByText('Quantity should be lower than Max Quantity 65');
    expect(sell).not.toHaveBeenCalled();
  });
});

it('moves as much as there is, once, and nothing to a strike that is not listed', async () => {
  await open();
  ids.set('NIFTY 18AUG2026 CE 24550', 24_550);
  await press('Move Close 1');
  screen.getByText('Move Close strike not available');
  expect(placeLegs).not.toHaveBeenCalled();

  await press('Move Away 1');
  sideOrdersOf(page.cache, 1, position.tradingSymbol, 'BUY').add({ quantity: 65 });
  await press('Move Away 1');
  screen.getByText(`${position.tradingSymbol} is closed, or is being closed already`);
  const legs = placeLegs.mock.calls.flatMap(([{ orders }]) => orders);
  expect(legs).toMatchObject([
    { action: 'BUY', tradingSymbol: position.tradingSymbol, netQuantity: 130, isExit: true },
    { action: 'SELL', tradingSymbol: 'NIFTY 18AUG2026 CE 24550', netQuantity: 130, isExit: false },
  ]);
  expect(placeLegs.mock.calls[0]?.[0].isRoll).toBe(true);
});

/** A key on the row of an account that copies the primary, or on the primary's own. */
const openKey = async (mode: PositionMode, family?: Partial<BrokerAccount>) => {
  const popover = { anchor: document.body, setMode: vi.fn(), onExit: vi.fn(), onClose: vi.fn() };
  const account = { id: 2, tag: 'Half', copyTradeStatus: 1, multiplier: 1, ...family } as BrokerAccount;
  const accounts = [{ id: 1, role: 'primary' }, account];
  page = await openPage(<OpenPositionPopover {...popover} row={row!} mode={mode} />, { accounts });
  act(() => {
    for (const { id } of accounts) page.cache.setQueryData(positionsStoryKey(id), { data: [position] });
    if (family) page.stores.instruments.setPositionBroker(account);
  });
};

it.each([
  { shown: 'primary', family: undefined, mode: 'buy', units: 130, isExit: true },
  { shown: 'primary', family: undefined, mode: 'buy', units: 195, isExit: false },
  { shown: 'family', family: {}, mode: 'buy', units: 130, isExit: true },
  { shown: 'family', family: {}, mode: 'sell', units: 130, isExit: false },
] as const)('an order to $mode $units where the $shown has sold 130 is an exit: $isExit', async (each) => {
  await openKey(each.mode, each.family);
  act(() => void page.cache.setQueryData(quoteKey(24_500), 101.5));
  await screen.findByText('101.50');
  fireEvent.change(screen.getByRole('spinbutton'), { target: { value: each.units } });
  expect(screen.queryAllByText('At all accounts: 130 here, 130 primary')).toHaveLength(each.family ? 1 : 0);
  await press('Place order');
  const [order] = (each.mode === 'buy' ? buy : sell).mock.calls[0]!;
  expect(order).toMatchObject({ tradingSymbol: position.tradingSymbol, isExit: each.isExit });
});

it.each([
  { family: { copyTradeStatus: 0 }, isStopped: false, mode: 'buy', reason: 'is switched off' },
  { family: {}, isStopped: true, mode: 'buy', reason: 'is being exited' },
  { family: { multiplier: 0 }, isStopped: false, mode: 'sell', reason: 'has no multiplier' },
] as const)(
  'orders nothing on the row of an account that $reason, and would get none of it',
  async (each) => {
    await openKey(each.mode, each.family);
    act(() => void page.cache.setQueryData(stopOrderPlacementKey, { 2: each.isStopped }));
    fireEvent.change(screen.getByRole('spinbutton'), { target: { value: 65 } });
    screen.getByText(`Half ${each.reason}`);
    await press('Place order');
    screen.getByText(`Cannot execute action while Half ${each.reason}`);
    expect([buy, sell].flatMap(({ mock }) => mock.calls)).toEqual([]);
  },
);

it('closes there alone what an account without a multiplier holds', async () => {
  await openKey('buy', { multiplier: 0 });
  screen.getByText('At this account alone');
  await press('Place order');
  expect(placeLegs.mock.calls[0]?.[0].orders).toMatchObject([{ action: 'BUY', positionBroker: { id: 2 } }]);
});

it('closes it at the primary, too, whose broker is late to show what it has opened', async () => {
  await openKey('buy', {});
  page.cache.setQueryData(positionsStoryKey(1), { data: [] });
  sideOrdersOf(page.cache, 1, position.tradingSymbol, 'SELL').add({ quantity: 130 });
  await press('Place order');
  expect(buy.mock.calls).toMatchObject([[{ isExit: true }]]);
});

it('has the price of a chosen strike sent, also after a market login has forgotten it', async () => {
  setLocalStorageData(storedMovedStrike(position.tradingSymbol), { strike: 25_500, instId: 77 });
  page = await openPage(<MoveToCustomStrike data={row!} />, { accounts: [{ id: 1, role: 'primary' }] });
  const priced = () => [...page.stores.instruments.customStrikePriceMapper];
  expect(priced()).toEqual([['NIFTY 18AUG2026 CE 25500', 77]]);
  act(() => page.stores.instruments.setCustomStrikePriceMapper(new Map()));
  expect(priced()).toEqual([['NIFTY 18AUG2026 CE 25500', 77]]);
});
