import { vi } from 'vitest';
import type { PushChannels, RequestChannels } from '../../shell';
import type { IpcBridge } from '../../shell/bridge/page';

type Answers = {
  [Name in keyof RequestChannels]?: (...values: Parameters<RequestChannels[Name]>) => unknown;
};

/** Puts the page of a test on a desktop whose main process answers as the test says, and otherwise answers nothing. */
export const openDesktop = (answers: Answers = {}) => {
  const listeners = new Map<string, Set<(...values: unknown[]) => void>>();
  const listenersOf = (channel: string) => {
    const all = listeners.get(channel) ?? new Set();
    listeners.set(channel, all);
    return all;
  };
  const invoke = vi.fn(async (channel: keyof RequestChannels, ...values: unknown[]) =>
    (answers[channel] as ((...values: unknown[]) => unknown) | undefined)?.(...values),
  );
  const send = vi.fn();
  globalThis.IN_DESKTOP_ENV = true;
  globalThis.ipcBridge = {
    on: (channel: string, listener: never) => listenersOf(channel).add(listener),
    off: (channel: string, listener: never) => listenersOf(channel).delete(listener),
    invoke,
    send,
  } as unknown as IpcBridge;
  return {
    invoke,
    send,
    push: <Name extends keyof PushChannels>(channel: Name, ...values: PushChannels[Name]) => {
      for (const listener of listenersOf(channel)) listener({ channel }, ...values);
    },
    /** How many listeners are left. */
    listening: () => [...listeners.values()].reduce((sum, { size }) => sum + size, 0),
    close: () => {
      globalThis.IN_DESKTOP_ENV = undefined;
      globalThis.ipcBridge = undefined;
    },
  };
};
