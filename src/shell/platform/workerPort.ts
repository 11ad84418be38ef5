import type { EngineSession } from './enginePipe';
import { jsonList } from './jsonList';
import type { PagePort } from './platform';

/** Reaches the page's port through the worker that holds its other end. */
export class WorkerPort implements PagePort {
  #session?: EngineSession;
  #waiting: string[] = [];
  #isClosed = false;

  connect(session: EngineSession) {
    this.#session = session;
    if (this.#isClosed) this.close();
    else this.#flush();
  }

  postMessage = (value: unknown) => {
    if (this.#isClosed) return;
    this.#waiting.push(JSON.stringify(value));
    if (this.#session && this.#waiting.length === 1) queueMicrotask(this.#flush);
  };

  close = () => {
    this.#isClosed = true;
    this.#session?.tell('Runtime.evaluate', { expression: 'close()' });
  };

  #flush = () => {
    if (this.#waiting.length === 0) return;
    const expression = `(globalThis.inbox ??= []).push(...${jsonList(this.#waiting)})`;
    this.#waiting = [];
    this.#session?.tell('Runtime.evaluate', { expression });
  };
}
