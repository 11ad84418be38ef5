import { beforeEach, describe, expect, it, vi } from 'vitest';
import type { OneWayChannels } from '../shell/channels';
import { FakePlatform, type FakeWindow } from '../shell/platform/testing/fakePlatform';
import type {
  MtmChartWindowData,
  PayoffWindowData,
  PositionWindowData,
  SpotWindowData,
} from '../shell/records';
import { registerNotifications } from './notifications';
import { registerWindowChannels } from './windows';

const spotData: SpotWindowData = { theme: 'dark', atmValues: {}, instrumentQuotes: {} };
const positionData: PositionWindowData = { theme: 'light', brokerData: [], userSettings: {} };
const payoffData: PayoffWindowData = {
  theme: 'dark',
  instrument: 'NIFTY',
  instrumentQuotes: {},
  positions: [],
};
const mtmData: MtmChartWindowData = { theme: 'dark', data: [{ timestamp: 1, mtm: 2 }] };

let platform: FakePlatform;
let main: FakeWindow;
const newest = () => platform.windows.at(-1) as FakeWindow;
const channelsOf = (window: FakeWindow) => window.pushes.map(({ channel }) => channel);

beforeEach(() => {
  platform = new FakePlatform();
  main = platform.openWindow({ page: 'index' });
  registerWindowChannels(platform, () => main);
});

describe('opening a window', () => {
  it.each([
    { open: () => platform.send(main, 'open-window-b', payoffData), start: 'winB_theme', value: payoffData },
    {
      open: () => platform.send(main, 'open-spot-window', spotData),
      start: 'spotWindow_theme',
      value: { ...spotData, initialTab: 0, selectedSymbol: 'NIFTY' },
    },
    {
      open: () => platform.send(main, 'open-position-window', { ...positionData, alwaysOnTop: true }),
      start: 'positionWindow',
      value: positionData,
    },
    {
      open: () => platform.send(main, 'open-mtmhistory-window', mtmData),
      start: 'mtmChartWindow_data',
      value: mtmData,
    },
  ])('pushes "$start" and ends the overlay after every load', ({ open, start, value }) => {
    open();
    const window = newest();
    window.finishLoad();
    window.finishLoad();
    const greeting = [
      { channel: start, values: [value] },
      { channel: 'removeLoading', values: [] },
    ];
    expect(window.pushes).toEqual([...greeting, ...greeting]);
    open();
    expect(platform.windows).toHaveLength(2);
    expect(window.calls).toContain('bringToFront');
  });

  it('hands new data to an open spot window, but not to an open payoff window', async () => {
    platform.send(main, 'open-spot-window', spotData);
    const spot = newest();
    platform.send(main, 'open-spot-window', { ...spotData, initialTab: 1 });
    expect(spot.pushes).toMatchObject([{ channel: 'spotWindow_theme', values: [{ initialTab: 1 }] }]);
    expect(await platform.invoke(spot, 'get-spot-window-data')).toMatchObject({ initialTab: 1 });

    platform.send(main, 'open-window-b', payoffData);
    platform.send(main, 'open-window-b', { ...payoffData, instrument: 'SENSEX' });
    expect(newest().pushes).toEqual([]);
  });

  it.each([
    { first: {}, second: {}, warnings: 0 },
    { first: {}, second: { customOrders: [] }, warnings: 1 },
    { first: { customOrders: [] }, second: {}, warnings: 1 },
  ])('warns when the payoff window shows other legs than were asked for', ({ first, second, warnings }) => {
    platform.send(main, 'open-window-b', { ...payoffData, ...first });
    platform.send(main, 'open-window-b', { ...payoffData, ...second });
    expect(channelsOf(main)).toEqual(Array(warnings).fill('enqueue-snackbar'));
  });

  it('leaves "always on top" of an open positions window alone unless it is told', () => {
    platform.send(main, 'open-position-window', positionData);
    platform.send(main, 'open-position-window', positionData);
    platform.send(main, 'open-position-window', { ...positionData, alwaysOnTop: false });
    expect(newest().options.alwaysOnTop).toBe(true);
    expect(newest().calls).toEqual(['bringToFront', 'alwaysOnTop false', 'bringToFront']);
  });

  it('forgets data and window when the user closes it', async () => {
    platform.send(main, 'open-spot-window', spotData);
    expect(await platform.invoke(main, 'is-spot-window-open')).toBe(true);
    await newest().closeByUser();
    expect(await platform.invoke(main, 'is-spot-window-open')).toBe(false);
    expect(await platform.invoke(main, 'get-spot-window-data')).toBeNull();
    platform.send(main, 'spot-window-ready');
    expect(newest().pushes).toEqual([]);
  });
});

it('merges live positions into the kept data and relays them as they came', async () => {
  platform.send(main, 'open-position-window', positionData);
  const live = { brokerData: [], indexContractExpirations: { NIFTY: [] }, userSettings: undefined };
  platform.send(main, 'position-window-data', live);
  expect(newest().pushes).toEqual([{ channel: 'receive-in-position-window', values: [live] }]);
  expect(await platform.invoke(newest(), 'get-position-window-data')).toEqual({
    ...positionData,
    indexContractExpirations: { NIFTY: [] },
  });
});

it('shows a notice in every window with notices but the one that sent it', () => {
  platform.send(main, 'open-position-window', positionData);
  const positions = newest();
  platform.send(main, 'open-mtmhistory-window', mtmData);
  platform.send(positions, 'enqueue-snackbar', 'from positions');
  platform.send(main, 'show-snackbar', 'from main');
  platform.send(newest(), 'enqueue-snackbar', 'from MTM');
  const notice = (text: string) => ({ channel: 'enqueue-snackbar', values: [text] });
  expect(main.pushes).toEqual([notice('from positions'), notice('from MTM')]);
  expect(positions.pushes).toEqual([notice('from main'), notice('from MTM')]);
});

it.each<[channel: keyof OneWayChannels, refused: unknown[], taken: unknown]>([
  [
    'enqueue-snackbar',
    [null, { message: { text: 'drawn as a child' } }, { message: 'x', options: { variant: 'unknown' } }],
    { message: 'x', options: { variant: 'error', key: 1 } },
  ],
  ['execute-exit-clicked', [undefined, { id: 7 }], 7],
  [
    'update-broker-multiplier',
    [null, [null], { id: 7, multiplier: '2' }, { data: 7 }],
    [{ id: 7, multiplier: 2 }],
  ],
])('relays on "%s" what the channel takes and nothing else', (channel, refused, taken) => {
  platform.send(main, 'open-position-window', positionData);
  const positions = newest();
  for (const value of [...refused, taken]) platform.send(positions, channel, ...([value] as never));
  expect(main.pushes.map(({ values }) => values)).toEqual([[taken]]);
});

it('carries the actions of the other windows to the main page', () => {
  const change = { id: 7, multiplier: 2 };
  platform.send(main, 'auto-reconcile-clicked');
  platform.send(main, 'refresh-page-clicked');
  platform.send(main, 'update-broker-multiplier', change);
  platform.send(main, 'mtmhistory-window-selectedBroker', 7);
  expect(channelsOf(main)).toEqual([
    'auto-reconcile',
    'refresh-page',
    'broker-multiplier',
    'mtmhistory-selected-broker',
  ]);
  expect(main.pushes[2]?.values).toEqual([change]);
});

it('shows a system notification for three seconds', () => {
  vi.useFakeTimers();
  registerNotifications(platform);
  platform.send(main, 'send-notification', { title: '', message: 'Reconciled' });
  vi.advanceTimersByTime(2999);
  expect(platform.notifications).toEqual([{ title: 'Notification', body: 'Reconciled', closed: false }]);
  vi.advanceTimersByTime(1);
  expect(platform.notifications[0]?.closed).toBe(true);
  vi.useRealTimers();
});
