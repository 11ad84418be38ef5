import { beforeEach, expect, it, vi } from 'vitest';
import { createChannelFacade } from './channelFacade';
import type { FromPage } from './messages';

let sent: FromPage[];
let facade: ReturnType<typeof createChannelFacade>;
beforeEach(() => {
  sent = [];
  facade = createChannelFacade((message) => sent.push(message));
});

const push = (channel: string, ...values: unknown[]) => facade.receive(['push', channel, values]);

it('gives a listener the event first, then every value in order', () => {
  const listener = vi.fn();
  facade.ipcBridge.on('interactive-order-7', listener);
  push('interactive-order-7', { id: 1 }, 7);
  push('interactive-order-8', { id: 2 }, 8);
  expect(listener.mock.calls).toEqual([[{ channel: 'interactive-order-7' }, { id: 1 }, 7]]);
});

it.each(['execute-exit', 'broker-multiplier', 'auto-reconcile'] as const)(
  'keeps "%s" that is asked for while the page loads until the page hears, but not for long',
  async (channel) => {
    const time = vi.spyOn(performance, 'now').mockReturnValue(0);
    push(channel, 7);
    time.mockReturnValue(20_000);
    push(channel, 8);
    time.mockReturnValue(40_000);
    const listener = vi.fn();
    for (const _ of [1, 2]) {
      facade.ipcBridge.on(channel, listener);
      await Promise.resolve();
      facade.ipcBridge.off(channel, listener);
    }
    expect(listener.mock.calls).toEqual([[{ channel }, 8]]);
    time.mockRestore();
  },
);

it.each<{ how: string; remove: (kept: () => void, gone: () => void) => void; left: string[] }>([
  {
    how: 'off with the listener that was given to on',
    remove: (_, gone) => facade.ipcBridge.off('disconnect', gone),
    left: ['kept', 'joined'],
  },
  {
    how: 'off with another function',
    remove: () => facade.ipcBridge.off('disconnect', () => {}),
    left: ['kept', 'gone', 'joined'],
  },
  {
    how: 'removeAll of one channel',
    remove: () => facade.ipcBridge.removeAll('disconnect'),
    left: ['joined'],
  },
  {
    how: 'removeAll of a list',
    remove: () => facade.ipcBridge.removeAll(['disconnect', 'joined']),
    left: [],
  },
  { how: 'removeAll of everything', remove: () => facade.ipcBridge.removeAll(), left: [] },
])('$how leaves $left', ({ remove, left }) => {
  const heard: string[] = [];
  const kept = () => heard.push('kept');
  const gone = () => heard.push('gone');
  facade.ipcBridge.on('disconnect', kept);
  facade.ipcBridge.on('disconnect', gone);
  facade.ipcBridge.on('joined', () => heard.push('joined'));
  remove(kept, gone);
  push('disconnect', { disconnected: true });
  push('joined', { connected: true });
  expect(heard).toEqual(left);
});

it('settles each request with its own answer', async () => {
  const first = facade.ipcBridge.invoke('getServerTime');
  const second = facade.ipcBridge.invoke('open-win', 'chart');
  const [firstId, secondId] = sent.map(([, id]) => String(id));
  facade.receive(['failure', secondId!, 'Error: {"statusCode":400}']);
  facade.receive(['answer', firstId!, 'ten']);
  expect(await first).toBe('ten');
  await expect(second).rejects.toThrow(
    /^Error invoking remote method 'open-win': Error: {"statusCode":400}$/,
  );
});

it('never fails a page that sends or logs what cannot be sent', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { ipcBridge, logger } = createChannelFacade(() => {
    throw new TypeError('Converting circular structure to JSON');
  });
  ipcBridge.send('show-snackbar', 'notice');
  logger.logMessage('text');
  await expect(ipcBridge.invoke('getServerTime')).rejects.toThrow('circular');
});

it('sends the order lines of one moment together, in their order', async () => {
  const messages: unknown[] = [];
  const { logger } = createChannelFacade((message) => messages.push(message));
  logger.binarySocketMessage('a');
  await Promise.resolve();
  logger.binarySocketMessage('b');
  await expect.poll(() => messages.length).toBe(1);
  const entries = ['a', 'b'].map((message) => ({ message, level: 'INFO' }));
  expect(messages).toEqual([['send', 'binary-socket-message', entries]]);
});

it('writes log entries at level INFO unless told otherwise', () => {
  facade.logger.logMessage('started');
  facade.logger.socketMessage('lost', 'error');
  facade.logger.logBatch([{ message: 'a', level: 'warn' }]);
  expect(sent).toEqual([
    ['send', 'log-message', [{ message: 'started', level: 'INFO' }]],
    ['send', 'socket-message', [{ message: 'lost', level: 'error' }]],
    ['send', 'log-batch', [[{ message: 'a', level: 'warn' }]]],
  ]);
});
