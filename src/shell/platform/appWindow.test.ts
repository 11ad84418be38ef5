import { expect, it, vi } from 'vitest';
import { EngineWindow } from './appWindow';
import type { Engine, OpenedPage } from './engine';
import { EngineSession } from './enginePipe';

it('counts as closed when it cannot be opened, so that the user can ask for it again', async () => {
  const report = vi.spyOn(console, 'error').mockImplementation(() => {});
  const failure = new Error('Cannot find context with specified id');
  const source = { address: 'http://127.0.0.1/spotWindow.html', script: '' };
  const options = { page: 'spotWindow', size: { width: 700, height: 500 }, maximized: true } as const;
  const window = new EngineWindow({} as Engine, Promise.reject(failure), source, options);
  await new Promise<void>((settle) => window.onClosed(settle));
  expect(window.isOpen()).toBe(false);
  expect(report.mock.calls).toEqual([['A window does not open:', failure]]);
});

it.each([
  ['is refused', async () => Promise.reject(new Error('Invalid cookie fields'))],
  ['gets no answer', () => new Promise<void>(() => {})],
])('loads a page also when its cookie %s', async (_, letIn) => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockReturnValue();
  const told: string[] = [];
  const session = new EngineSession(async (method) => void told.push(method));
  const engine = { onPageClosed: () => {}, letIn } as unknown as Engine;
  const page: OpenedPage = { targetId: '1', session, isHeld: true };
  const address = 'http://127.0.0.1/';
  new EngineWindow(engine, Promise.resolve(page), { address, script: '' }, { page: 'index' });
  await vi.advanceTimersByTimeAsync(0);
  session.emit('Fetch.requestPaused', { requestId: '1', request: { url: address } });
  await vi.advanceTimersByTimeAsync(2000);
  expect(told.at(-1)).toBe('Fetch.continueRequest');
  vi.useRealTimers();
});

it.each([
  { state: 'stands', events: [], isDrawn: true, expected: [] },
  { state: 'has lost its scripts', events: [], isDrawn: false, expected: ['Page.reload'] },
  { state: 'waits for the next page', events: ['Page.frameStartedLoading'], expected: ['Page.reload'] },
  {
    state: 'has changed its route',
    events: ['Page.frameStartedLoading', 'Page.frameStoppedLoading'],
    isDrawn: true,
    expected: [],
  },
  { state: 'has crashed', events: ['Inspector.targetCrashed'], expected: ['Page.reload'] },
])('after a crash of the network process a page that $state gets $expected', async (example) => {
  const { events, isDrawn, expected } = example;
  vi.spyOn(console, 'warn').mockReturnValue();
  const told: string[] = [];
  const session = new EngineSession((method) => {
    told.push(method);
    // Nothing reaches a page that has crashed or waits for the next one.
    const isAnswered = method !== 'Runtime.evaluate' || isDrawn !== undefined;
    return isAnswered ? Promise.resolve({ result: { value: isDrawn } }) : new Promise(() => {});
  });
  const engine = { onPageClosed: () => {}, blankPage: 'http://127.0.0.1/blank.html' } as unknown as Engine;
  const page: OpenedPage = { targetId: '1', session, isHeld: true };
  const address = 'http://127.0.0.1/';
  const window = new EngineWindow(engine, Promise.resolve(page), { address, script: '' }, { page: 'index' });
  await vi.waitFor(() => expect(told).toContain('Page.enable'));
  session.emit('Page.frameNavigated', { frame: { id: '1', url: address } });
  for (const event of events) session.emit(event, { frameId: '1' });
  window.loadIfLost();
  await new Promise((settle) => setTimeout(settle));
  expect(told.filter((method) => /reload|navigate/.test(method))).toEqual(expected);
});
