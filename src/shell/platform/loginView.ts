import type { Engine } from './engine';
import type { EngineSession } from './enginePipe';
import type { LoginView, LoginViewOptions } from './platform';
import { Signal } from './signal';

/** A window in a session of its own, for pages that are not ours. */
export class EngineLoginView implements LoginView {
  readonly #isReady: Promise<EngineSession>;
  readonly #pageReady = new Signal();
  readonly #loadFailed = new Signal<string>();
  readonly #closed = new Signal();
  #stopsNavigation: (address: string) => boolean = () => false;
  #isOpen = true;
  #address = '';
  #closeSession = () => {};

  constructor(engine: Engine, { size, placeholder }: LoginViewOptions) {
    this.#isReady = engine.openIsolatedPage(size).then(async ({ targetId, session, closeSession }) => {
      this.#closeSession = closeSession;
      engine.onPageClosed(targetId, () => this.#end());
      if (!this.#isOpen) closeSession();
      await this.#prepare(session, placeholder);
      return session;
    });
    // `load` reports a window that could not be opened.
    this.#isReady.catch(() => {});
  }

  isOpen = () => this.#isOpen;
  address = () => this.#address;

  load = async (address: string) => {
    const session = await this.#isReady;
    const { errorText } = await session.send('Page.navigate', { url: address });
    if (errorText) throw new Error(withoutPrefix(errorText));
  };

  run = async (script: string) => {
    const session = await this.#isReady;
    await session.send('Runtime.evaluate', { expression: script });
  };

  close = () => {
    this.#closeSession();
    this.#end();
  };

  onNavigating = (listener: (address: string) => boolean) => {
    this.#stopsNavigation = listener;
  };
  onPageReady = (listener: () => void) => this.#pageReady.add(listener);
  onLoadFailed = (listener: (reason: string) => void) => this.#loadFailed.add(listener);
  onClosed = (listener: () => void) => this.#closed.add(listener);

  async #prepare(session: EngineSession, placeholder: string) {
    await session.send('Page.enable');
    const { frameTree } = await session.send('Page.getFrameTree');
    const mainFrame = frameTree.frame.id;
    await session.send('Page.setDocumentContent', { frameId: mainFrame, html: placeholder });

    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id === mainFrame) this.#address = frame.url;
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId !== mainFrame) return;
      this.#address = url;
      this.#pageReady.call();
    });
    session.on('Page.domContentEventFired', () => this.#pageReady.call());
    session.on('Page.loadEventFired', () => this.#pageReady.call());

    session.on('Fetch.requestPaused', ({ requestId, request }) => {
      if (this.#stopsNavigation(request.url)) {
        session.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      } else session.tell('Fetch.continueRequest', { requestId });
    });
    session.tell('Fetch.enable', { patterns: [{ resourceType: 'Document' }] });

    const documents = new Set<string>();
    session.on('Network.requestWillBeSent', ({ type, requestId, frameId }) => {
      if (type === 'Document' && frameId === mainFrame) documents.add(requestId);
    });
    session.on('Network.loadingFailed', ({ errorText, requestId }) => {
      if (documents.has(requestId)) this.#loadFailed.call(withoutPrefix(errorText));
    });
    session.tell('Network.enable', { maxTotalBufferSize: 0 });
  }

  #end() {
    if (!this.#isOpen) return;
    this.#isOpen = false;
    this.#closeSession();
    this.#closed.call();
  }
}

const withoutPrefix = (errorText: string) => errorText.replace(/^net::/, '');
