// @vitest-environment jsdom
import { act, cleanup, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import {
  applyDeploymentSettings,
  type DeploymentSettings,
  followClock,
  PAPER_ACCOUNT_ID,
  type ShownAccount,
} from '../../model';
import { loadMtmHistory } from '../../model/history/mtmHistory';
import type { MtmChartWindowData } from '../../shell/records';
import type { MtmDrawing } from '../../ui/charts/drawMtm';
import type { MtmSeries } from '../../ui/charts/mtmSeries';
import { MtmHistoryWindow } from './MtmHistoryWindow';

const chart = vi.hoisted(() => ({ series: undefined as MtmSeries | undefined, redrawings: 0 }));
vi.mock('../../model/history/mtmHistory');
vi.mock('../../ui/charts/drawMtm', () => ({
  drawMtm: (): Partial<MtmDrawing> => ({
    show: (series) => Object.assign(chart, { series, redrawings: chart.redrawings + 1 }),
    add: (points) => points.map((point) => chart.series!.add(point)),
    remove: () => {},
  }),
}));

const OPENING = Date.parse('2026-08-10T03:45:00Z');
const setClock = (time: number) => followClock({ time, at: Date.now(), rate: 0 });
const first = { id: 1, interactiveUserId: 'ONE', role: 'primary' } as ShownAccount;
const second = { id: 2, marketUserId: 'TWO' } as ShownAccount;

/** Each point has a bucket of its own, and is known by its value. */
const points = (...values: number[]) =>
  values.map((mtm) => ({ timestamp: OPENING + Math.abs(mtm) * 300_000, mtm }));
const drawn = () => chart.series?.buckets.map(({ value }) => value);

type Stored = Awaited<ReturnType<typeof loadMtmHistory>>;
let readings: ((stored: Stored) => void)[];
const answerReading = async (place: number, ...values: number[]) => {
  await waitFor(() => expect(readings[place]).toBeDefined());
  await act(async () => readings[place]!(points(...values) as Stored));
};

const bridge = { on: vi.fn(), off: vi.fn(), send: vi.fn() };
const push = (feed: Partial<MtmChartWindowData>) => act(async () => bridge.on.mock.lastCall![1]({}, feed));
const open = (data = points(3)) =>
  act(async () =>
    render(<MtmHistoryWindow primaryBroker={first} brokerData={{ data: [second, first] }} data={data} />),
  );

beforeEach(() => {
  applyDeploymentSettings({ app: {} } as DeploymentSettings);
  setClock(OPENING);
  vi.stubGlobal('ipcBridge', bridge);
  readings = [];
  vi.mocked(loadMtmHistory).mockImplementation(() => new Promise((resolve) => readings.push(resolve)));
});
afterEach(() => {
  cleanup();
  followClock();
  vi.restoreAllMocks();
});

it('loses no point in a flush, doubles none, and reads only what is newer', async () => {
  await open();
  await answerReading(0, 1, 2);
  expect(drawn()).toEqual([1, 2, 3]);
  const { redrawings } = chart;

  // The live list is no shorter than before the flush, and the window has never seen the fourth point in it.
  await push({ primaryBroker: first, backupData: points(3, 4), data: points(5) });
  expect(drawn()).toEqual([1, 2, 3, 4, 5]);
  expect(loadMtmHistory).toHaveBeenLastCalledWith('2026-08-10', '1', points(2)[0]!.timestamp);
  await answerReading(1, 3, 4);
  await push({ primaryBroker: first, backupData: points(3, 4) });
  expect(drawn()).toEqual([1, 2, 3, 4, 5]);
  expect([chart.redrawings, readings.length]).toEqual([redrawings, 2]);

  // A whole flush has passed unseen.
  await push({ primaryBroker: first, backupData: points(7) });
  await answerReading(2, 5, 6, 7);
  expect(drawn()).toEqual([1, 2, 3, 4, 5, 6, 7]);
});

it('never mixes the money of two accounts', async () => {
  await open();
  await userEvent.click(screen.getByRole('combobox', { name: 'Account' }));
  expect(screen.getAllByRole('option').map(({ textContent }) => textContent)).toEqual(['ONE', 'TWO']);
  await userEvent.click(screen.getByRole('option', { name: 'TWO' }));
  expect(bridge.send).toHaveBeenCalledWith('mtmhistory-window-selectedBroker', 2);
  await answerReading(0, 1, 2);
  expect(drawn()).toEqual([]);

  await push({ primaryBroker: second, data: points(-5) });
  await answerReading(1, -4);
  expect(drawn()).toEqual([-4, -5]);
  expect(screen.getByText('High').nextSibling?.textContent).toBe('-4');
});

it('asks for the chosen account again when the main page comes back with the primary', async () => {
  await open();
  await push({ primaryBroker: first });
  await userEvent.click(screen.getByRole('combobox', { name: 'Account' }));
  await userEvent.click(screen.getByRole('option', { name: 'TWO' }));
  bridge.send.mockClear();
  const sentAfter = async (...pushes: ShownAccount[]) => {
    for (const primaryBroker of pushes) await push({ primaryBroker });
    return bridge.send.mock.calls.splice(0);
  };
  const asked = [['mtmhistory-window-selectedBroker', '2']];
  expect(await sentAfter(first, second, second)).toEqual([]);
  expect(await sentAfter(first, first)).toEqual(asked);
  await sentAfter(second, { ...first, id: PAPER_ACCOUNT_ID });
  expect(await sentAfter(first, first)).toEqual(asked);
});

it('shows the live points without the database, and begins anew with the day', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.mocked(loadMtmHistory).mockRejectedValue(new Error('closed'));
  await open();
  await push({ data: points(3, 4) });
  expect(drawn()).toEqual([3, 4]);
  expect(screen.queryByRole('button', { name: /Share/ })).toBeNull();

  setClock(OPENING + 86_400_000);
  await waitFor(() => expect(drawn()).toEqual([]));
});
