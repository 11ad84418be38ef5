import { registerIpcGroups } from '../../main/requests';
import { wsXtsRegister } from '../../main/sockets/register';
import type { IpcBridge } from '../../shell/bridge/page';
import { FakePlatform } from '../../shell/platform/testing/fakePlatform';

/** Puts the page of this test on a desktop whose main process has all its channels. Returns what ends it. */
export const openDesktop = (): (() => void) => {
  const platform = new FakePlatform();
  const window = platform.openWindow({ page: 'index' });
  const listeners = new Map<string, Set<(...values: unknown[]) => void>>();
  const listenersOf = (channel: string) => {
    const all = listeners.get(channel) ?? new Set();
    listeners.set(channel, all);
    return all;
  };
  window.push = (channel, ...values) =>
    queueMicrotask(() => {
      for (const listener of listenersOf(channel)) listener({ channel }, ...values);
    });
  registerIpcGroups(platform);
  wsXtsRegister(platform, window);

  globalThis.ipcBridge = {
    on: (channel, listener) => void listenersOf(channel).add(listener as never),
    off: (channel, listener) => void listenersOf(channel).delete(listener as never),
    send: (channel, ...values) => platform.send(window, channel, ...values),
    invoke: async (channel, ...values) => {
      try {
        return await platform.invoke(window, channel, ...values);
      } catch (error) {
        throw new Error(`Error invoking remote method '${channel}': ${error}`);
      }
    },
    removeAll: () => listeners.clear(),
    requestPort: () => {},
  } as IpcBridge;
  globalThis.IN_DESKTOP_ENV = true;
  return () => {
    // A line that is kept for the page would come back after the test.
    window.beginLoad();
    globalThis.ipcBridge = undefined;
    globalThis.IN_DESKTOP_ENV = undefined;
  };
};
