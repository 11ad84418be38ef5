import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { applyDeploymentSettings, type DeploymentSettings } from '../model/deployment';
import { FakePlatform } from '../shell/platform/testing/fakePlatform';
import { runProgram } from './lifecycle';
import { setMainWindowHolder } from './mainWindowHolder';

let platform: FakePlatform;
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setInterval', 'setTimeout'] });
  vi.stubGlobal('fetch', async () => new Response());
  applyDeploymentSettings({ shell: { referenceClockUrl: 'http://clock.test' } } as DeploymentSettings);
  setMainWindowHolder();
  platform = new FakePlatform();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const channelsOf = (window: { pushes: { channel: string }[] }) => window.pushes.map(({ channel }) => channel);

it('delivers only the last early link, once, after the first load', async () => {
  const started = runProgram(platform);
  platform.openAddress('pavona://open?access_token=1');
  platform.openAddress('pavona://open?access_token=2');
  await started;
  const [window] = platform.windows;
  window!.finishLoad();
  window!.finishLoad();
  expect(channelsOf(window!)).toEqual(['main-process-message', 'deeplink-url', 'main-process-message']);
  expect(window!.pushes[1]!.values).toEqual(['pavona://open?access_token=2']);
});

it('gives a later link to the page at once and brings its window to the front', async () => {
  await runProgram(platform);
  platform.openAddress('pavona://open?access_token=3');
  expect(channelsOf(platform.windows[0]!)).toEqual(['deeplink-url']);
  expect(platform.windows[0]!.calls).toEqual(['bringToFront']);
});

it('opens nothing but encrypted web pages for a page', async () => {
  await runProgram(platform);
  for (const address of ['http://a.test/', 'https://b.test/', 'file:///etc/passwd'])
    platform.windows[0]!.tryToOpen(address);
  expect(platform.openedAddresses).toEqual(['https://b.test/']);
});

it('shuts the sockets before it quits', async () => {
  await runProgram(platform);
  const [window] = platform.windows;
  const order: string[] = [];
  window!.onClosing(async () => void order.push(...channelsOf(window!), `${platform.ended}`));
  await window!.closeByUser();
  expect(order).toEqual(['disconnect', 'interactive-disconnect-all', 'undefined']);
  expect(platform.ended).toBe('quit');
});

it('lets a second main window take the registrations over', async () => {
  await runProgram(platform);
  await platform.windows[0]!.closeByUser();
  platform.activate();
  const [first, second] = platform.windows;
  const before = first!.pushes.length;
  await platform.invoke(second!, 'dcXtsMarket');
  platform.send(second!, 'removeLoading');
  expect(first!.pushes).toHaveLength(before);
  expect(channelsOf(second!)).toEqual(['disconnect', 'removeLoading']);
});

it('keeps the system awake from its start', async () => {
  await runProgram(platform);
  expect(platform.suspensionBlocks).toBe(1);
});

it('starts a crashed page again, three times in five minutes, and then says that no stop loss acts', async () => {
  await runProgram(platform);
  const [window] = platform.windows;
  const reloads = () => window!.calls.filter((call) => call === 'reload').length;
  for (const _ of [1, 2, 3]) {
    window!.crash();
    window!.finishLoad();
  }
  expect(reloads()).toBe(3);
  window!.crash();
  expect(reloads()).toBe(3);
  expect(platform.boxes.at(-1)!.box.title).toBe('No stop loss acts');
  platform.boxes.at(-1)!.close();
  await vi.waitFor(() => expect(reloads()).toBe(4));
});

it.each([
  [{}, []],
  [{ isSecondCopy: true }, ['Pavona is already running']],
  [
    { hasLeftUnwatched: true, isSecondCopy: true },
    ['Please check your positions', 'Pavona is already running'],
  ],
])('says once, at its start, what may cost the user money: %o', async (state, expected) => {
  Object.assign(platform, state);
  await runProgram(platform);
  for (const _ of [1, 2]) {
    platform.windows[0]!.finishLoad();
    await vi.advanceTimersByTimeAsync(0);
    platform.boxes[0]?.close();
    await vi.advanceTimersByTimeAsync(0);
  }
  expect(platform.boxes.map(({ box }) => box.title)).toEqual(expected);
});
