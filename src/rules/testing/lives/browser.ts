import { type Life, lives } from '../common/pageLife';

interface Request {
  life: Life | undefined;
  run?: () => unknown;
}

/** What a browser keeps for the pages of one address, and jsdom lacks: the locks that they hold, and their files. */
export const openBrowser = () => {
  const files = new Map<string, Blob>();
  const queue: Request[] = [];
  const grant = () => {
    const [first] = queue;
    first?.run?.();
    if (first) first.run = undefined;
  };
  const locks = {
    request: (_name: string, _options: object, run: () => unknown) => {
      queue.push({ life: lives.getStore(), run });
      grant();
      return new Promise(() => {});
    },
  };
  Object.defineProperty(navigator, 'locks', { configurable: true, value: locks });
  const store = {
    match: async (address: string) => files.has(address) && new Response(files.get(address)),
    put: async (address: string, reply: Response) => void files.set(address, await reply.blob()),
  };
  Object.assign(globalThis, { caches: { open: async () => store } });
  return {
    forgetFiles: () => files.clear(),
    /** A page that has gone lets go of its lock. */
    left: () => {
      queue.splice(0, queue.length, ...queue.filter(({ life }) => !life?.isOver));
      grant();
    },
    close: () => {
      Reflect.deleteProperty(navigator, 'locks');
      Reflect.deleteProperty(globalThis, 'caches');
    },
  };
};
