import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { now } from '../../../model';
import { SideOrders } from './sideOrders';
import type { OpenOrder } from './trackedOrder';

/** What the story shows of the side. */
let shown: number | undefined;
const read = vi.fn<() => Promise<boolean>>();
const readOpenOrders = vi.fn<() => Promise<OpenOrder[] | undefined>>();
let orders: SideOrders;

beforeEach(() => {
  vi.useFakeTimers();
  shown = 260;
  read.mockReset().mockResolvedValue(true);
  readOpenOrders.mockReset().mockResolvedValue([]);
  orders = new SideOrders({ shown: () => shown, read, readOpenOrders, stateOf: () => undefined });
});
afterEach(() => vi.useRealTimers());

const rejection = (id: string, quantity: number, unfilled = quantity) => ({
  id,
  quantity,
  unfilled,
  state: 'rejected',
});

it('counts orders until the story shows them, and no fill twice', () => {
  orders.add({ quantity: 65 });
  orders.add({ quantity: 130 });
  shown = 325;
  expect(orders.inFlight()).toBe(130);
  // An outside order has been filled as well.
  shown = 650;
  expect(orders.inFlight()).toBe(0);
  orders.add({ quantity: 65 });
  expect(orders.inFlight()).toBe(65);
});

it('takes an exit of which no book has told for open, and learns its id from the next one', async () => {
  read.mockResolvedValue(false);
  orders.add({ quantity: 130, isExit: true }).answered('');
  orders.add({ quantity: 65 }).answered('2');
  await vi.advanceTimersByTimeAsync(15_000);
  expect([orders.inFlight(), orders.resting()]).toEqual([0, 130]);
  readOpenOrders.mockResolvedValue([{ id: '1', quantity: 130, unfilled: 130 }]);
  expect([await orders.identifyResting(), orders.restingIds]).toEqual([true, ['1']]);
  shown = 390;
  expect(orders.resting()).toBe(0);
});

it('takes nothing for closed by an exit that has ended unheard and unfilled', async () => {
  orders.add({ quantity: 130, isExit: true, exitId: 'target' }).answered('');
  orders.add({ quantity: 65, isExit: true, exitId: 'target' }).answered('');
  shown = 325;
  await vi.advanceTimersByTimeAsync(15_000);
  expect(orders.outcomeOf('target')).toEqual({ closed: 65, resting: 0, leaving: 0 });
});

it('takes nothing for closed by an exit without an answer that the broker does not know', async () => {
  read.mockResolvedValue(false);
  orders.add({ quantity: 130, isExit: true, exitId: 'stop loss' }).answered('');
  await vi.advanceTimersByTimeAsync(15_000);
  expect(orders.outcomeOf('stop loss').resting).toBe(130);
  orders.endResting([{ id: '' }]);
  expect(orders.outcomeOf('stop loss')).toEqual({ closed: 0, resting: 0, leaving: 0 });
});

it('takes for unfilled what the order book says, not the newest orders', async () => {
  const stateOf = (id: string) => ({ unfilled: id === 'his own' ? 130 : 0, isOpen: false });
  orders = new SideOrders({ shown: () => shown, read, readOpenOrders, stateOf });
  orders.add({ quantity: 130, isExit: true }).answered('his own');
  orders.add({ quantity: 130, isExit: true, exitId: 'stop loss' }).answered('2');
  shown = 390;
  await vi.advanceTimersByTimeAsync(15_000);
  expect(orders.outcomeOf('stop loss')).toEqual({ closed: 130, resting: 0, leaving: 0 });
});

it('counts for a minute what is surely traded, where the positions go on to lack it', async () => {
  read.mockResolvedValue(false);
  const stateOf = () => ({ unfilled: 0, isOpen: false });
  orders = new SideOrders({ shown: () => shown, read, readOpenOrders, stateOf });
  orders.add({ quantity: 130, isExit: true }).answered('1');
  await vi.advanceTimersByTimeAsync(55_000);
  expect([orders.inFlight(), orders.resting()]).toEqual([130, 0]);
  await vi.advanceTimersByTimeAsync(15_000);
  expect(orders.inFlight()).toBe(0);
});

describe('waits for a confirmed order that the order book lacks', () => {
  let isListed: boolean;
  const open = () =>
    new SideOrders({
      ...{ shown: () => shown, read, readOpenOrders, stateOf: () => undefined },
      lacks: () => !isListed,
    });
  beforeEach(() => {
    isListed = false;
    orders = open();
  });

  it('though the book lists it while the positions are being read', async () => {
    read.mockImplementation(async () => {
      isListed = true;
      return true;
    });
    orders.add({ quantity: 130, isExit: true }).answered('1');
    await vi.advanceTimersByTimeAsync(5000);
    expect(orders.inFlight()).toBe(130);
  });

  it('though it has waited long for its turn, but not forever', async () => {
    const exit = orders.add({ quantity: 130, isExit: true, isQueued: true });
    await vi.advanceTimersByTimeAsync(20_000);
    exit.answered('1');
    await vi.advanceTimersByTimeAsync(9000);
    expect(orders.inFlight()).toBe(130);
    await vi.advanceTimersByTimeAsync(6000);
    expect(orders.inFlight()).toBe(0);
  });

  it('though the last page has sent it', async () => {
    orders.add({ quantity: 130, isExit: true }).answered('1');
    const { kept } = orders.handover;
    orders = open();
    orders.handover.takeUp(kept);
    await vi.advanceTimersByTimeAsync(5000);
    expect(orders.inFlight()).toBe(130);
  });
});

it('knows what has filled of an exit of the last page, though the story was behind at first', async () => {
  shown = 0;
  const exit = {
    id: '1',
    quantity: 130,
    open: 130,
    isExit: true,
    exitId: 'target',
    hasLeft: true,
    at: now(),
  };
  orders.handover.takeUp({ shown: 65, orders: [exit] });
  await vi.advanceTimersByTimeAsync(11_000);
  shown = 130;
  await vi.advanceTimersByTimeAsync(20_000);
  expect(orders.outcomeOf('target')).toEqual({ closed: 65, resting: 0, leaving: 0 });
});

it('counts what rests once, and what has filled as closed, while the story is behind that of the last page', async () => {
  shown = 0;
  readOpenOrders.mockResolvedValue([{ id: '1', quantity: 130, unfilled: 130 }]);
  const exit = { isExit: true, hasLeft: true, at: now() };
  const left = [
    { ...exit, id: '1', quantity: 130, open: 130, exitId: 'target' },
    { ...exit, id: '2', quantity: 195, open: 195, exitId: 'limit' },
  ];
  orders.handover.takeUp({ shown: 65, orders: left });
  await vi.advanceTimersByTimeAsync(9000);
  expect([orders.inFlight(), orders.resting()]).toEqual([260, 130]);
  shown = 260;
  expect([orders.inFlight(), orders.resting()]).toEqual([0, 130]);
  expect(orders.outcomeOf('limit')).toEqual({ closed: 195, resting: 0, leaving: 0 });
});

it('counts a trade of somebody else’s as well until the story shows it, and beside its own orders', () => {
  const stateOf = () => ({ unfilled: 0, isOpen: false });
  orders = new SideOrders({ shown: () => shown, read, readOpenOrders, stateOf });
  orders.addOutside(325);
  orders.add({ quantity: 65, isExit: true }).answered('1');
  expect(orders.inFlight()).toBe(390);
  // Both orders have filled in full, so everything is counted already.
  orders.addOutside(390);
  expect(orders.inFlight()).toBe(390);
  shown = 585;
  expect([orders.inFlight(), orders.entriesInFlight]).toEqual([65, 0]);
});

it.each([65, 130])(
  'though of two exits that rest the newer one, of %i, has filled and another one waits',
  async (quantity) => {
    const unfilled = new Map([['1', 130]]);
    const stateOf = (id: string) => ({ unfilled: unfilled.get(id) ?? 0, isOpen: unfilled.has(id) });
    readOpenOrders.mockResolvedValue([
      { id: '1', quantity: 130, unfilled: 130 },
      { id: '2', quantity, unfilled: quantity },
    ]);
    orders = new SideOrders({ shown: () => shown, read, readOpenOrders, stateOf });
    orders.add({ quantity: 130, isExit: true }).answered('1');
    orders.add({ quantity, isExit: true }).answered('2');
    await vi.advanceTimersByTimeAsync(6000);
    orders.add({ quantity: 130, isExit: true, isQueued: true });
    shown = 260 + quantity;
    expect([orders.inFlight(), orders.resting()]).toEqual([130, 130]);
    orders.addOutside(130);
    expect([orders.inFlight(), orders.resting()]).toEqual([260, 130]);
  },
);

it.each([
  { unshown: 130, doubtful: 130 },
  { unshown: 260, doubtful: 0 },
])(
  'counts two equal exits of the last page once each, whichever has filled: $unshown',
  ({ unshown, doubtful }) => {
    const stateOf = () => ({ unfilled: 0, isOpen: false });
    orders = new SideOrders({ shown: () => shown, read, readOpenOrders, stateOf });
    const exit = { quantity: 130, open: 130, isExit: true, hasLeft: true, at: now() };
    orders.handover.takeUp({ shown, orders: [exit, exit] });
    // One more order of the same size has filled long before.
    orders.handover.identifyFilled(
      ['1', '2', '3'].map((id) => ({ id, quantity: 130, unfilled: 0 })),
      unshown,
    );
    orders.addOutside(unshown);
    expect([orders.inFlight(), orders.doubtfulInFlight]).toEqual([260, doubtful]);
  },
);

it('an exit of everything calls off the entries that have not left, though they are counted anew, and no exit', async () => {
  const terms = { quantity: 65, isQueued: true };
  const copy = orders.add(terms);
  const kept = [orders.add({ ...terms, isExit: true }), orders.add({ ...terms, isSafeExit: true })];
  orders.add({ quantity: 195 }).answered('1');
  expect(orders.callOffEntries()).toBe(true);
  copy.takeBack();
  const order = orders.add(terms);
  expect([order, ...kept].map(({ isCalledOff }) => isCalledOff())).toEqual([true, false, false]);
  expect(orders.inFlight()).toBe(325);
  expect(orders.day.wasCalledOff).toBe(true);
  await Promise.resolve();
  orders.add(terms);
  expect(orders.day.wasCalledOff).toBe(false);
});

it('knows a position that an order from before an exit of everything has opened from a new one', () => {
  orders.add({ quantity: 130 }).answered('1');
  orders.callOffEntries();
  vi.advanceTimersByTime(1);
  orders.add({ quantity: 65 }).answered('2');
  expect([195, 65].map((held) => orders.isLeftOver(held))).toEqual([true, false]);
  orders.goal.forget();
  expect(orders.isLeftOver(195)).toBe(false);
});

it('calls off what is to follow the orders by then, and nothing of later ones', () => {
  orders.add({ quantity: 65, isExit: true }).answered('1');
  orders.foresee(130);
  expect(orders.callOffEntries()).toBe(false);
  vi.advanceTimersByTime(1);
  orders.add({ quantity: 65, isExit: true }).answered('2');
  const isCalledOff = (id: string) => orders.day.isBeforeExitOfAll({ id, quantity: 65, unfilled: 0 });
  expect([orders.inFlight(), isCalledOff('1'), isCalledOff('2')]).toEqual([130, true, false]);
});

it('does not take the day of a story that comes late for its own fills', () => {
  shown = undefined;
  orders.add({ quantity: 65 });
  shown = 260;
  expect(orders.inFlight()).toBe(65);
});

it('takes off what is dropped, what a rejection leaves, and a resting order at its answer', () => {
  orders.add({ quantity: 650 }).answered('1');
  orders.add({ quantity: 65 }).drop();
  const resting = orders.add({ quantity: 130, isAtOwnPrice: true });
  expect(orders.inFlight()).toBe(780);
  resting.answered('2');
  orders.takeOff({ ...rejection('2', 130), state: 'cancelled' });
  expect(orders.inFlight()).toBe(650);
  orders.takeOff(rejection('1', 650, 585));
  expect(orders.inFlight()).toBe(65);
});

it('knows a rejected exit before its answer has told the id, also among slices of one size', () => {
  const [first, second] = [1, 2].map(() => orders.add({ quantity: 130, isExit: true }));
  expect(orders.day.wasExit(rejection('2', 130))).toBe(true);
  orders.takeOff(rejection('2', 130));
  expect(orders.inFlight()).toBe(130);
  first!.answered('1');
  second!.answered('2');
  orders.takeOff(rejection('1', 130));
  expect(orders.inFlight()).toBe(0);
});

it('takes no order that waits in its lane, or is of another size, for one that is reported before its answer', () => {
  orders.add({ quantity: 130, isQueued: true }).leaves();
  orders.add({ quantity: 130, isExit: true, isQueued: true });
  expect([130, 65].map((quantity) => orders.day.wasExit(rejection('1', quantity)))).toEqual([
    false,
    undefined,
  ]);
});

it('takes off the order that has left, not one of its size in the lane, when it is rejected before its answer', () => {
  const [, sent] = [1, 2].map(() => orders.add({ quantity: 130, isExit: true, isQueued: true }));
  sent!.leaves();
  orders.takeOff(rejection('1', 130));
  expect(sent!.isRejected()).toBe(true);
});

it.each(['1', ''])('keeps a new order when one that rested is cancelled (id "%s")', async (id) => {
  orders.add({ quantity: 130 }).answered(id);
  await vi.advanceTimersByTimeAsync(4000);
  orders.add({ quantity: 130 }).answered(id && '2');
  orders.takeOff({ ...rejection('1', 130), state: 'cancelled' });
  expect(orders.inFlight()).toBe(130);
});

it('keeps what is sent anew for an order of an earlier page when that one is heard to be cancelled', () => {
  vi.advanceTimersByTime(1000);
  orders.addResting({ id: '1', quantity: 130, unfilled: 130 });
  orders.endResting([{ id: '1', unfilled: 130 }]);
  orders.add({ quantity: 130, isExit: true });
  orders.takeOff({ ...rejection('1', 130), state: 'cancelled' });
  expect(orders.inFlight()).toBe(130);
});

it('does not take a trade of somebody else for the fill of an order that has not left', () => {
  orders.add({ quantity: 65, isQueued: true }).leaves();
  const second = orders.add({ quantity: 130, isQueued: true });
  shown = 390;
  expect(orders.inFlight()).toBe(130);
  second.leaves();
  expect(orders.inFlight()).toBe(130);
});

it('does not take the late fill of another order for that of one that is sent again', () => {
  const order = orders.add({ quantity: 130, isQueued: true });
  order.leaves();
  order.returns();
  shown = 390;
  expect(orders.inFlight()).toBe(130);
  order.leaves();
  expect(orders.inFlight()).toBe(130);
  shown = 520;
  expect(orders.inFlight()).toBe(0);
});

it('does not take the fill of an exit that rests for that of an order that has not left', () => {
  orders.addResting({ id: '1', quantity: 130, unfilled: 130 });
  orders.add({ quantity: 130, isExit: true, isQueued: true });
  shown = 390;
  expect([orders.inFlight(), orders.resting()]).toEqual([130, 0]);
});

it('counts an order again that is open, though somebody else has traded as much', () => {
  orders.add({ quantity: 130, isExit: true }).answered('');
  orders.add({ quantity: 65, isExit: true, awaitsOccasion: true });
  shown = 390;
  const open = [{ id: '1', quantity: 130, unfilled: 130 }];
  expect([orders.inFlight(), orders.mistakenIn(open)]).toEqual([65, 130]);
  orders.disown(130);
  expect([orders.inFlight(), orders.mistakenIn(open)]).toEqual([195, 0]);
});

it('knows an exit as unfilled until others have closed as much, and not only a smaller one after it', () => {
  orders.add({ quantity: 195, isExit: true }).drop();
  orders.add({ quantity: 65, isExit: true }).answered('2');
  const isUnfilledAt = (units: number) => {
    shown = units;
    return orders.goal.missing > 0;
  };
  expect([325, 454, 455].map(isUnfilledAt)).toEqual([true, true, false]);
});

it.each([
  { place: 'beside', awaitsOccasion: false, missing: 130 },
  { place: 'in place of', awaitsOccasion: true, missing: 65 },
])('knows what is missing once an exit has failed $place one that rests', ({ awaitsOccasion, missing }) => {
  orders.addResting({ id: '1', quantity: 65, unfilled: 65 });
  orders.add({ quantity: 65, isExit: true, awaitsOccasion }).drop();
  expect([orders.goal.missing, orders.restingExits]).toEqual([missing, 65]);
});

it('follows an order that rests when it is made larger or smaller', () => {
  const order = { id: '1', quantity: 65, unfilled: 65 };
  orders.addResting(order);
  orders.addResting({ ...order, quantity: 195, unfilled: 195 });
  shown = 325;
  orders.addResting({ ...order, quantity: 130 });
  expect(orders.resting()).toBe(65);
});

it.each([
  { what: 'was made smaller first', quantity: 65 },
  { what: 'has filled in part, which the story does not show yet', quantity: 130 },
])('counts an exit once that waited for another to be withdrawn, which $what', ({ quantity }) => {
  orders.addResting({ id: '1', quantity: 130, unfilled: 130, isStop: true });
  const exit = orders.add({ quantity: 65, isExit: true, awaitsOccasion: true });
  orders.takeOff({ id: '1', quantity, unfilled: 65, state: 'cancelled' });
  orders.endResting([{ id: '1', unfilled: 65 }]);
  expect(orders.inFlight()).toBe(65);
  exit.drop();
  expect(orders.inFlight()).toBe(0);
});

it('has no more exits waiting than are left once an outside order has filled beside them', () => {
  orders.add({ quantity: 130, isExit: true, awaitsOccasion: true });
  shown = 325;
  expect([orders.inFlight(), orders.waitingExits]).toEqual([65, 65]);
});

it('reads the books four seconds after the last answer, and ends with that reading', async () => {
  orders.add({ quantity: 65 }).answered('1');
  await vi.advanceTimersByTimeAsync(3000);
  const late = orders.add({ quantity: 65 });
  await vi.advanceTimersByTimeAsync(30_000);
  late.answered('2');
  const ended = orders.ended();
  await vi.advanceTimersByTimeAsync(3999);
  expect([orders.inFlight(), read.mock.calls.length]).toEqual([130, 0]);
  await vi.advanceTimersByTimeAsync(1);
  expect([orders.inFlight(), await ended]).toEqual([0, true]);
});

it.each([
  ['fails', async () => false],
  ['hangs', () => new Promise<boolean>(() => {})],
])('ends ten seconds after the answer when the reading %s', async (_, reading) => {
  read.mockImplementation(reading);
  orders.add({ quantity: 65 }).answered('');
  const ended = orders.ended();
  await vi.advanceTimersByTimeAsync(9999);
  expect(orders.inFlight()).toBe(65);
  await vi.advanceTimersByTimeAsync(1);
  expect([orders.inFlight(), await ended]).toEqual([0, false]);
});

it('a reading that began before a new order does not end that one', async () => {
  read.mockImplementation(() => new Promise((resolve) => setTimeout(resolve, 500, true)));
  orders.add({ quantity: 65 }).answered('1');
  await vi.advanceTimersByTimeAsync(4100);
  orders.add({ quantity: 65 }).answered('2');
  await vi.advanceTimersByTimeAsync(1000);
  expect(orders.inFlight()).toBe(130);
});

const rest = async () => {
  const exits = [130, 65].map((quantity) => orders.add({ quantity, isExit: true }));
  for (const [place, exit] of exits.entries()) exit.answered(`${place}`);
  shown = 260 + 65;
  readOpenOrders.mockResolvedValue([{ id: '0', quantity: 130, unfilled: 130 }]);
  await vi.advanceTimersByTimeAsync(4000);
};

it('keeps an exit that rests apart, until it has filled or is taken off', async () => {
  await rest();
  expect([orders.inFlight(), orders.resting(), orders.restingIds]).toEqual([0, 130, ['0']]);
  shown = 260 + 130;
  expect(orders.resting()).toBe(65);
  // What fills now belongs to the new order first.
  orders.add({ quantity: 65, isExit: true }).answered('3');
  expect([orders.inFlight(), orders.resting()]).toEqual([65, 65]);
  shown = 260 + 195;
  expect([orders.inFlight(), orders.resting()]).toEqual([0, 65]);
  orders.takeOff({ ...rejection('0', 130, 65), state: 'cancelled' });
  expect(orders.resting()).toBe(0);
});

describe('an exit of 130 that rests is withdrawn while a newer one of 65 is on its way', () => {
  it.each([
    { what: 'it had filled unheard, the newer one has not', filled: 130, unfilled: 0, left: 65 },
    { what: 'it had filled in part, the newer one has not', filled: 65, unfilled: 65, left: 65 },
    { what: 'the newer one has filled', filled: 65, unfilled: 130, left: 0 },
    { what: 'both have filled', filled: 195, unfilled: 0, left: 0 },
    { what: 'neither has filled', filled: 0, unfilled: 130, left: 65 },
    { what: 'the newer one has filled, and the cancellation is heard', filled: 65, heard: 130, left: 0 },
    { what: 'nobody tells what it has filled', filled: 65, left: 0 },
  ])('$what: $left are left', async ({ filled, unfilled, heard, left }) => {
    orders.add({ quantity: 130, isExit: true }).answered('0');
    readOpenOrders.mockResolvedValue([{ id: '0', quantity: 130, unfilled: 130 }]);
    await vi.advanceTimersByTimeAsync(4000);
    orders.add({ quantity: 65, isExit: true }).answered('1');
    shown = 260 + filled;
    orders.settle();
    expect(orders.inFlight() + orders.resting()).toBe(195 - filled);
    if (heard) orders.takeOff({ ...rejection('0', 130, heard), state: 'cancelled' });
    orders.endResting([{ id: '0', unfilled: heard ?? unfilled }]);
    expect([orders.inFlight(), orders.resting()]).toEqual([left, 0]);
    shown = 260 + filled + left;
    expect(orders.inFlight()).toBe(0);
  });
});

describe('the fill of an exit that rested passes for that of a newer one', () => {
  const stateOf = vi.fn<(id: string) => { unfilled: number; isOpen: boolean } | undefined>();
  beforeEach(async () => {
    orders = new SideOrders({ shown: () => shown, read, readOpenOrders, stateOf });
    orders.add({ quantity: 130, isExit: true }).answered('1');
    readOpenOrders.mockResolvedValue([{ id: '1', quantity: 130, unfilled: 130 }]);
    await vi.advanceTimersByTimeAsync(4000);
    orders.add({ quantity: 130, isExit: true }).answered('2');
    shown = 390;
    expect([orders.inFlight(), orders.resting()]).toEqual([0, 130]);
  });
  const counts = () => [orders.inFlight(), orders.resting()];

  it('and nothing is left of either when that one is cancelled', () => {
    orders.takeOff({ ...rejection('2', 130), state: 'cancelled' });
    expect(counts()).toEqual([0, 0]);
  });

  it.each([
    ['is still open, also after a while', true, 130, [0, 130]],
    ['was cancelled unheard', false, 130, [0, 0]],
  ])('which the order book knows: it %s', async (_, isOpen, unfilled, expected) => {
    await vi.advanceTimersByTimeAsync(20_000);
    stateOf.mockReturnValue({ unfilled, isOpen });
    orders.endResting([{ id: '1', unfilled: 0 }]);
    expect(counts()).toEqual(expected);
  });
});

it('finds each of several exits that rest, also where their answers named no order', async () => {
  for (let count = 0; count < 3; count++) orders.add({ quantity: 65, isExit: true }).answered('');
  shown = 260 + 65;
  readOpenOrders.mockResolvedValue(['7', '8'].map((id) => ({ id, quantity: 65, unfilled: 65 })));
  await vi.advanceTimersByTimeAsync(4000);
  expect([orders.inFlight(), orders.resting(), orders.restingIds]).toEqual([0, 130, ['7', '8']]);
});

it('tells whoever waits for some of the fills, and for the end', async () => {
  const told: string[] = [];
  orders.add({ quantity: 130 }).answered('1');
  void orders.lessened().then(() => told.push('less'));
  void orders.ended().then(() => told.push('end'));
  for (const total of [325, 390]) {
    shown = total;
    orders.settle();
    await vi.advanceTimersByTimeAsync(0);
    told.push(String(total));
  }
  expect(told).toEqual(['less', '325', 'end', '390']);
});

it('foresees an order until it is placed or called off', () => {
  const callOff = orders.foresee(130);
  expect(orders.inFlight()).toBe(130);
  orders.add({ quantity: 65, isForeseen: true });
  expect(orders.inFlight()).toBe(130);
  // Another feature sells the same option.
  orders.add({ quantity: 130 });
  expect(orders.inFlight()).toBe(260);
  callOff();
  expect(orders.inFlight()).toBe(195);
});

it('counts what is foreseen until it is placed, though the books for an earlier order are due', async () => {
  orders.add({ quantity: 130 }).answered('1');
  shown = 390;
  expect(orders.inFlight()).toBe(0);
  await vi.advanceTimersByTimeAsync(3000);
  orders.foresee(130);
  await vi.advanceTimersByTimeAsync(2000);
  expect(orders.inFlight()).toBe(130);
  orders.add({ quantity: 130, isForeseen: true }).answered('2');
  await vi.advanceTimersByTimeAsync(4000);
  expect(orders.inFlight()).toBe(0);
});

it('counts a sale until its own answer, also where it has been foreseen anew', async () => {
  const callOff = orders.foresee(130);
  orders.foresee(130);
  callOff();
  const sales = [65, 65].map((quantity) => orders.add({ quantity, isForeseen: true }));
  sales[0]!.answered('1');
  shown = 325;
  await vi.advanceTimersByTimeAsync(15_000);
  expect(orders.inFlight()).toBe(65);
});

it('expects no fill of an exit that the story shows, though another part of it still waits', () => {
  const sent = orders.add({ quantity: 65, isExit: true });
  sent.leaves();
  sent.answered('1');
  orders.add({ quantity: 65, isExit: true, awaitsOccasion: true });
  const mayFill = orders.watchSent();
  expect(mayFill()).toBe(true);
  shown = 325;
  expect(mayFill()).toBe(false);
});

it('remembers what was on its way at a moment, though the story shows it since', () => {
  orders.add({ quantity: 65 }).answered('1');
  shown = 325;
  orders.add({ quantity: 130 }).answered('2');
  vi.advanceTimersByTime(10);
  const moment = performance.now();
  vi.advanceTimersByTime(10);
  shown = 455;
  expect(orders.since(moment)).toMatchObject([{ open: 130 }]);
});

it('takes an entry that begins while an exit is counted anew for the newer one', () => {
  const exit = orders.add({ quantity: 130, isExit: true });
  vi.advanceTimersByTime(100);
  const moment = performance.now();
  vi.advanceTimersByTime(100);
  exit.takeBack();
  orders.add({ quantity: 130, isExit: true });
  orders.add({ quantity: 65, isExit: false });
  expect(orders.day.enteredSince(moment)).toBe(65);
});

describe('the next page', () => {
  /** Goes on with a new page where the last one has ended. */
  const goOn = () => {
    const { kept } = orders.handover;
    orders = new SideOrders({ shown: () => shown, read, readOpenOrders, stateOf: () => undefined });
    orders.handover.takeUp(JSON.parse(JSON.stringify(kept)));
  };

  it('counts what was on its way until the story shows it, also where that has fallen behind', () => {
    orders.add({ quantity: 65 }).answered('1');
    shown = 325;
    orders.add({ quantity: 130, isExit: true }).answered('2');
    shown = 260;
    goOn();
    expect(orders.inFlight()).toBe(195);
    shown = 455;
    expect(orders.inFlight()).toBe(0);
  });

  it('knows an exit without an answer that is still open, though somebody else has closed the position', () => {
    orders.add({ quantity: 130, isExit: true }).leaves();
    goOn();
    shown = 390;
    expect(orders.inFlight()).toBe(0);
    orders.handover.identify({ id: '7', quantity: 130, unfilled: 130 });
    expect(orders.isMistaken({ id: '7' })).toBe(true);
  });

  it('takes an order without an answer for lost that the books lack 10 s after its sending', async () => {
    orders.add({ quantity: 130, isExit: true }).leaves();
    goOn();
    orders.handover.settle();
    await vi.advanceTimersByTimeAsync(9900);
    expect(orders.inFlight()).toBe(130);
    await vi.advanceTimersByTimeAsync(200);
    expect([orders.inFlight(), orders.resting()]).toEqual([0, 0]);
  });
});

it('keeps each order at the price that the trader has named last, though no answer names the orders', () => {
  const report = (id: string, limitPrice: number) => ({ id, quantity: 65, unfilled: 65, limitPrice });
  orders.add({ quantity: 65 }).answered('');
  orders.add({ quantity: 65, isAtOwnPrice: true, ownPrice: 80 }).answered('');
  expect(orders.day.ownPriceOf(report('2', 80))).toBe(80);
  orders.day.changePrice(report('1', 100), 95);
  expect([report('1', 95), report('2', 80)].map((each) => orders.day.ownPriceOf(each))).toEqual([95, 80]);
  // This is what the next page knows.
  expect(orders.day.atOwnPrice).toMatchObject([{ id: '1' }, { id: '2' }]);
});
