import { createAngelOneWorker } from '../feeds/angelOneWorker';
import { createServerWorker } from '../serverFeed/worker';
import { createXtsWorker } from '../xts/worker';

const programs = [
  { file: 'marketDataWorker', create: createXtsWorker },
  { file: 'angleOneMarketDataWorker', create: createAngelOneWorker },
  { file: 'serverDataWorker', create: createServerWorker },
];

/** Runs the feeds' workers in the test's own thread. */
export class TestWorker {
  onmessage?: (event: { data: unknown }) => void;
  #receive: (message: never) => void;

  constructor(address: URL) {
    const program = programs.find(({ file }) => String(address).includes(file))!;
    this.#receive = program.create((data: unknown) => this.onmessage?.({ data }));
  }

  postMessage = (message: never) => this.#receive(message);
  terminate = () => this.#receive({ type: 'disconnect' } as never);
}
