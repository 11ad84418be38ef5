// @vitest-environment jsdom
import { closeSnackbar, enqueueSnackbar } from 'notistack';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { registerBookReader, registerOrderBook, sideOrdersOf } from '../../execution/page';
import { atmValuesKey } from '../../marketdata';
import {
  type BrokerAccount,
  brokerAccountsKey,
  type PositionsStoryRow,
  positionsStoryKey,
  userSettingsKey,
} from '../../model';
import { getStoredValue } from '../../model/page';
import { storedSlTarget, storedSpotWiseSlTarget } from '../../orderupdates';
import { moveStopLoss, readSlTarget, writeSlTarget } from '../../orderupdates/page';
import { followSpotLevels, writeSpotLevel } from '../engines/spotWise';
import { held, type ManagedBook, openManagedBook } from '../testing/managedBook';

vi.mock('notistack', async (original) => ({
  ...(await original<object>()),
  closeSnackbar: vi.fn(),
  enqueueSnackbar: vi.fn(),
}));

let book: ManagedBook;
let price = 200;

beforeEach(() => {
  vi.useFakeTimers({ now: new Date('2026-08-10T10:00:00') });
  vi.mocked(enqueueSnackbar).mockClear();
  vi.mocked(closeSnackbar).mockClear();
  book = openManagedBook();
});
afterEach(async () => {
  // Its levels' notices go with the positions.
  book.cache.clear();
  await vi.advanceTimersByTimeAsync(1000);
  vi.useRealTimers();
});

const CALL = 'CE 24000';
const SYMBOL = 'NIFTY 29DEC2026 CE 24000';

/** A stop loss of 100 for a position that has been bought, and a market below it. */
const openWith = (qty: string, size = 130) => {
  const [row] = book.hold(held(CALL, size));
  writeSlTarget(book.cache, 'sl', row!.instrumentId, { value: 100, qty, isManual: true });
  price = 90;
  return row!.instrumentId;
};
const goOn = async (seconds: number, id: number | string) => {
  for (let left = seconds * 10; left > 0; left--) {
    price = price === 90 ? 89 : 90;
    book.tick(id, price);
    await vi.advanceTimersByTimeAsync(100);
  }
};
const told = (words: string) =>
  vi.mocked(enqueueSnackbar).mock.calls.filter(([text]) => String(text).includes(words)).length;

it('repeats only the exit of a move that is refused, ever later, and tells of it once', async () => {
  const id = openWith('1 Away1');
  book.answer.mockResolvedValue('refused');
  await goOn(1, id);
  expect(book.sent).toEqual([`exit SELL 130 ${CALL}`, 'BUY 130 CE 24050']);
  await goOn(49, id);
  // After 2, 4, 8, 16 and 16 s.
  expect(book.sent.slice(2)).toEqual(Array(5).fill(`exit SELL 130 ${CALL}`));
  expect([told('SL triggered'), told('It is tried again')]).toEqual([1, 1]);
  expect(readSlTarget(book.cache, 'sl', id)).toMatchObject({ value: 100, qty: '1 Away1' });

  writeSlTarget(book.cache, 'sl', id, { value: null, isManual: true });
  await goOn(20, id);
  expect(book.sent).toHaveLength(7);
  expect(closeSnackbar).toHaveBeenCalled();
});

it('a level for a part is not spent by what another exit has closed', async () => {
  const id = openWith('1/2 E', 260);
  const exits = sideOrdersOf(book.cache, 1, SYMBOL, 'SELL');
  exits.add({ quantity: 65, isExit: true }).answered('1');
  book.answer.mockResolvedValue('refused');
  await goOn(1, id);
  book.hold(held(CALL, 195));
  exits.settle();
  await goOn(2, id);
  expect(book.sent).toHaveLength(2);
});

it('names an exit that waits at the broker, and repeats it only once it is over', async () => {
  const id = openWith('1 E');
  const exits = sideOrdersOf(book.cache, 1, SYMBOL, 'SELL');
  const order = { id: '9', tradingSymbol: SYMBOL, side: 'SELL' as const, quantity: 130, unfilled: 130 };
  let open = [order];
  const list = () => open;
  const lent = { open: list, waiting: list, readOpen: async () => open, unfilledOf: () => 130 };
  registerOrderBook(book.cache, 1, { ...lent, withdraw: async () => {} });
  registerBookReader(book.cache, 1, async () => true);
  const sell = vi.spyOn(book.page, 'sell').mockImplementation(async ({ orderQuantity, logContext }) => {
    exits.add({ quantity: orderQuantity, isExit: true, exitId: logContext?.exitId }).answered('9');
    return 'successful';
  });
  await goOn(30, id);
  expect(sell).toHaveBeenCalledOnce();
  expect([told('waits at the broker'), told('It is tried again')]).toEqual([1, 0]);
  expect(readSlTarget(book.cache, 'sl', id)?.value).toBe(100);

  open = [];
  exits.takeOff({ ...order, state: 'cancelled' });
  await goOn(1, id);
  expect(sell).toHaveBeenCalledTimes(2);
});

it('tries a refused exit again though a family account has not answered yet', async () => {
  const id = openWith('1 E');
  const exits = sideOrdersOf(book.cache, 1, SYMBOL, 'SELL');
  const sell = vi.spyOn(book.page, 'sell').mockImplementation(({ orderQuantity, logContext }) => {
    const order = exits.add({ quantity: orderQuantity, isExit: true, exitId: logContext?.exitId });
    setTimeout(() => order.drop(), 50);
    return new Promise(() => {});
  });
  await goOn(4, id);
  expect(sell).toHaveBeenCalledTimes(2);
  expect(told('It is tried again')).toBe(1);
});

it.each([
  { family: 130, sent: 2 },
  { family: 0, sent: 1 },
])('where only the family trades and holds $family, a refused exit is sent $sent times', async (turn) => {
  const account = { id: 2, copyTradeStatus: 1, multiplier: 1 } as BrokerAccount;
  book.cache.setQueryData(userSettingsKey, { disable_primary: 1 });
  book.cache.setQueryData(brokerAccountsKey, { data: [account] });
  book.cache.setQueryData(positionsStoryKey(2), { data: [held(CALL, turn.family)] });
  const id = openWith('1 E');
  book.answer.mockResolvedValue('refused');
  await goOn(4, id);
  expect(book.sent).toHaveLength(turn.sent);
  expect(told('It is tried again')).toBe(turn.sent - 1);
});

it('closes at once what a late fill has added to the position meanwhile', async () => {
  const id = openWith('1 E');
  const exits = sideOrdersOf(book.cache, 1, SYMBOL, 'SELL');
  const sell = vi.spyOn(book.page, 'sell').mockImplementation(async ({ orderQuantity, logContext }) => {
    exits.add({ quantity: orderQuantity, isExit: true, exitId: logContext?.exitId }).answered('9');
    setTimeout(() => book.hold({ ...held(CALL, 65), closedSellQuantity: 130 }), 50);
    return 'successful';
  });
  await goOn(1, id);
  expect(sell.mock.calls.map(([{ orderQuantity }]) => orderQuantity)).toEqual([130, 65]);
  expect(told('It is tried again')).toBe(0);
});

it('goes on trying where the broker has not let go of his stop order yet', async () => {
  const id = openWith('1 E');
  const order = { id: '9', quantity: 130, unfilled: 130, isStop: true };
  sideOrdersOf(book.cache, 1, SYMBOL, 'SELL').addWorking(order);
  book.answer.mockResolvedValue('refused');
  await goOn(8, id);
  expect(book.sent).toHaveLength(3);
});

/** The exit is taken by the broker, and fills when its order is settled. */
const takeExits = () => {
  const exits = sideOrdersOf(book.cache, 1, SYMBOL, 'SELL');
  vi.spyOn(book.page, 'sell').mockImplementation(async ({ orderQuantity, logContext }) => {
    exits.add({ quantity: orderQuantity, isExit: true, exitId: logContext?.exitId }).answered('9');
    return 'successful';
  });
  return async () => {
    book.hold(held(CALL, 0));
    exits.settle();
    await vi.advanceTimersByTimeAsync(1000);
  };
};

it('a page that is loaded anew finds the exit of a level, until it has closed the position', async () => {
  const qty = '1 Away1';
  const id = openWith(qty);
  const stored = () => getStoredValue(storedSlTarget('sl', Number(id)))?.data;
  const fill = takeExits();
  // It has trailed a moment ago, which storage does not know yet.
  moveStopLoss(book.cache, id, { value: 101, qty, trailing: true, isManual: true });
  await goOn(1, id);
  expect(readSlTarget(book.cache, 'sl', id)?.value).toBeNull();
  dispatchEvent(new Event('pagehide'));
  expect(stored()).toMatchObject({ value: 101, qty: '1 E' });
  await fill();
  expect(stored()?.value).toBeNull();
});

it('the same of a spot level, which is carried out once', async () => {
  const [{ instrumentId }] = book.hold(held(CALL, 130)) as [PositionsStoryRow];
  const entry = { value: '24100', qty: 'away_1', instrumentId, type: 'SL', instrument: 'NIFTY' } as const;
  writeSpotLevel(book.cache, instrumentId, entry);
  const stored = () => getStoredValue(storedSpotWiseSlTarget)?.data.map(({ qty }) => qty);
  const fill = takeExits();
  book.cache.setQueryData(atmValuesKey, { NIFTY: { syntheticFuturesPrice: 24_101, spotPrice: 25_000 } });
  for (let pass = 0; pass < 3; pass++) {
    followSpotLevels(book.page);
    await vi.advanceTimersByTimeAsync(1000);
  }
  expect([book.sent, stored()]).toEqual([['BUY 130 CE 24050'], ['1']]);
  expect(book.page.sell).toHaveBeenCalledOnce();
  await fill();
  expect(stored()).toEqual([]);
});
