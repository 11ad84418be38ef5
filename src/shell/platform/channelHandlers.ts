import type { FromPage } from '../bridge';
import type { EngineWindow } from './appWindow';
import type { AppWindow, Platform } from './platform';

type Handler = (from: AppWindow, ...values: unknown[]) => unknown;

/** What the main process has registered for the messages of its pages. */
export class ChannelHandlers {
  #handlers = new Map<string, Handler>();
  #listeners = new Map<string, Handler>();

  handle: Platform['handle'] = (channel, handler) => void this.#handlers.set(channel, handler as Handler);
  listen: Platform['listen'] = (channel, listener) => void this.#listeners.set(channel, listener as Handler);

  hear = async (window: EngineWindow, message: FromPage): Promise<void> => {
    if (message[0] === 'send') this.#listeners.get(message[1])?.(window, ...message[2]);
    if (message[0] !== 'invoke') return;
    const [, id, channel, values] = message;
    try {
      const handler = this.#handlers.get(channel);
      if (!handler) throw new Error(`No handler registered for '${channel}'`);
      window.answer(id, await handler(window, ...values));
    } catch (error) {
      window.refuse(id, error);
    }
  };
}
