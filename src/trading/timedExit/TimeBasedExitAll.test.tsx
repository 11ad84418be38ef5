// @vitest-environment jsdom
import { act, fireEvent, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Sandbox, startSandbox, type TradingAccount } from '../../../sandbox';
import { Refusal } from '../../../sandbox/refusal';
import { pause, positionsStoryKey, type UserSettings } from '../../model';
import { InteractiveTestWorker } from '../../orderupdates/testing/port';
import { atmSlTargetKey } from '../../rules';
import { scheduledExits } from '../../rules/page';
import { openRulesPage } from '../../rules/testing/rulesPage';
import { showNoticesOfLastPage } from '../../ui/page';
import { TimeBasedExitAll } from './TimeBasedExitAll';

await vi.hoisted(() => import('../../marketdata/testing/nodeSockets'));

let sandbox: Sandbox;
let client: TradingAccount;
let page: Awaited<ReturnType<typeof openRulesPage>>;

beforeEach(async () => {
  vi.stubGlobal('Worker', InteractiveTestWorker);
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'error').mockReturnValue();
  sandbox = await startSandbox();
  client = sandbox.exchange.open('xts');
  client.carry(sandbox.market.contract('NIFTY 18AUG2026 CE 24500')!, -520, 100);
});
afterEach(async () => {
  vi.useRealTimers();
  page.close();
  sessionStorage.clear();
  await sandbox.stop();
  vi.unstubAllGlobals();
});

const open = async (settings: UserSettings = {}) => {
  page = await openRulesPage(sandbox, client, {
    settings: { isNetWise: 1, ...settings },
    children: <TimeBasedExitAll />,
  });
};
const press = (text: string) => fireEvent.click(screen.getByText(text));
const pick = (percentage: number, value: string) => {
  fireEvent.click(screen.getByLabelText(`Schedule Exit ${percentage}%`));
  fireEvent.change(screen.getByLabelText(`Exit ${percentage}% Time`), { target: { value } });
};
const schedule = (percentage: number, time: string) => {
  pick(percentage, time);
  press('Set Time');
};
const bought = () => client.orders.map(({ quantity }) => quantity);

test('keeps the time that was set, refuses others, and exits during the cooldown of a press', async () => {
  await open({ order_action_cooldown: 600 });
  schedule(25, '02:00:00 AM');
  schedule(25, '09:30:00 AM');
  await screen.findByText('Error: Time cannot be in the past.');
  schedule(50, '02:00:40 PM');
  await screen.findByText('Error: This time is already scheduled for another exit button.');
  schedule(50, '02:01:00 PM');
  schedule(75, '02:02:00 PM');

  press('Exit 50% at 02:01:00');
  await vi.waitUntil(() => !screen.getByText<HTMLButtonElement>('Exit 50%').disabled);
  press('Exit 75% at 02:02:00');
  await screen.findByText(/^"Exit 75%" was not carried out: .* 600 s/);
  await vi.waitUntil(() => page.cache.getQueryData(positionsStoryKey(1))?.data[0]?.netQuantity === -260);
  expect(page.text()).toContain('Exit 25% at 02:00:00Exit 50%Exit 75% at 02:02:00Exit 100%');
  sandbox.clock.jump('2026-08-10T14:05:00');
  // The next one is due as well.
  await expect.poll(() => bought().slice(0, 2)).toEqual([260, 65]);
  await vi.waitUntil(() => page.text().includes('Exit 25%Exit 50%'));
});

test('an exit of everything waits for none of a part, only for its own last press', async () => {
  await open({ order_action_cooldown: 600 });
  press('Exit 25%');
  press('Exit 100%');
  await expect.poll(bought).toEqual([130, 390]);
  await vi.waitUntil(() => !screen.getByText<HTMLButtonElement>('Exit 100%').disabled, 5000);
  press('Exit 100%');
  await screen.findByText(/^"Exit 100%" was not carried out/);
});

test('an exit of everything ends the rules and holds the buttons back', async () => {
  await open({ exit_all_cooldown: 600 });
  page.cache.setQueryData(atmSlTargetKey('SL'), { value: '500' });
  press('Exit 100%');
  await expect.poll(bought).toEqual([520]);
  await vi.waitUntil(() => !page.cache.getQueryData(atmSlTargetKey('SL')));
  expect(screen.getByText<HTMLButtonElement>('Exit 25%').disabled).toBe(true);
});

test('a second press counts after a second, however soon or late the brokers answer the first', async () => {
  await open();
  const isHeldBack = () => screen.getByText<HTMLButtonElement>('Exit 50%').disabled;
  const time = vi.spyOn(performance, 'now').mockReturnValue(performance.now());
  press('Exit 50%');
  await expect.poll(bought).toEqual([260]);
  await vi.waitUntil(() => page.cache.isMutating() === 0);
  expect(isHeldBack()).toBe(true);
  time.mockRestore();
  await vi.waitUntil(() => !isHeldBack(), 5000);

  sandbox.faults.set('xts', { kind: 'late', delay: 30_000, on: 'POST /xts/interactive/orders', times: 1 });
  press('Exit 50%');
  await expect.poll(bought).toEqual([260, 130]);
  await vi.waitUntil(() => !isHeldBack(), 5000);
  press('Exit 100%');
  await expect.poll(bought).toEqual([260, 130, 130]);
});

test('drops its schedules when there has been no position for five seconds', async () => {
  await open();
  schedule(25, '02:00:00 PM');
  dispatchEvent(new Event('pagehide'));
  act(showNoticesOfLastPage);
  expect(page.text()).toContain('have ended with the reload');
  // The page may be loaded anew once more, before anybody has read it.
  const isKept = () => sessionStorage.getItem('noticesAfterReload')?.includes('02:00:00 PM');
  expect(isKept()).toBe(true);
  const story = page.cache.getQueryData(positionsStoryKey(1))!;
  vi.useFakeTimers();
  const hold = async (data: typeof story.data, milliseconds: number) => {
    page.cache.setQueryData(positionsStoryKey(1), { data });
    for (const time of [1, milliseconds]) await act(() => vi.advanceTimersByTimeAsync(time));
  };
  await hold([], 4000);
  await hold(story.data, 2000);
  await hold([], 4000);
  expect(page.text()).toContain('Exit 25% at');
  await hold([], 1500);
  expect(page.text()).not.toContain('Exit 25% at');
  expect(page.text()).toContain('the primary account was flat: 25% at 02:00:00 PM');
  // The notice fades by the same clock.
  await vi.waitFor(() => expect(page.text()).not.toContain('have ended with the reload'));
  expect(isKept()).toBe(false);
});

test('a reload names the exits that were scheduled, and the end of the program ends them', async () => {
  await open();
  expect(scheduledExits(page.cache).count).toBe(0);
  schedule(25, '02:00:00 PM');
  expect(scheduledExits(page.cache).count).toBe(1);
  dispatchEvent(new Event('pagehide'));
  expect(sessionStorage.getItem('noticesAfterReload')).toContain('25% at 02:00:00 PM');
});

test('a sign-out names them as well: the dashboard goes before the page is loaded anew', async () => {
  await open();
  schedule(25, '02:00:00 PM');
  page.close();
  dispatchEvent(new Event('pagehide'));
  expect(sessionStorage.getItem('noticesAfterReload')).toContain('25% at 02:00:00 PM');
});

/** Refuses all orders, and counts them. */
const refuseOrders = () => {
  const place = vi.spyOn(client, 'place').mockImplementation(() => {
    throw new Refusal('RMS: blocked');
  });
  return { tries: () => place.mock.calls.length, end: () => place.mockRestore() };
};

test('a scheduled exit stays on its button until the broker has taken it', async () => {
  await open({ order_action_cooldown: 600 });
  schedule(100, '02:01:00 PM');
  const refusal = refuseOrders();
  sandbox.clock.jump('2026-08-10T14:05:00');
  await vi.waitUntil(() => refusal.tries() === 3, 5000);
  expect(page.text()).toContain('Exit 100% at 02:01:00');
  refusal.end();
  await expect.poll(bought, { timeout: 10_000 }).toEqual([520]);
  await vi.waitUntil(() => !page.text().includes('02:01:00'), 5000);
}, 20_000);

test('a scheduled exit that is refused ends with its schedule', async () => {
  await open({ order_action_cooldown: 600 });
  schedule(50, '02:01:00 PM');
  const refusal = refuseOrders();
  sandbox.clock.jump('2026-08-10T14:05:00');
  await vi.waitUntil(() => refusal.tries() === 3, 5000);
  fireEvent.click(screen.getByLabelText('Schedule Exit 50%'));
  press('Cancel');
  refusal.end();
  await pause(7000);
  expect(page.text()).not.toContain('02:01:00');
  expect(bought()).toEqual([]);
}, 20_000);
