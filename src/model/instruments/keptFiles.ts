/** Keeps the last good instrument files for later pages, each under its address. */
interface FileKeeper {
  read(address: string): Promise<Blob | undefined>;
  keep(address: string, file: Blob): Promise<unknown>;
}

/** The browser's own file store. Only pages with a secure address have one. */
const openStore = async () => globalThis.caches?.open('instruments');

let keeper: FileKeeper = {
  read: async (address) => {
    const reply = await (await openStore())?.match(address);
    return reply ? reply.blob() : undefined;
  },
  keep: async (address, file) => (await openStore())?.put(address, new Response(file)),
};

/** Keeps the files elsewhere, for a page whose own store ends with the program. */
export const keepFilesWith = (other: FileKeeper): void => {
  keeper = other;
};

export const keptFile = async (address: string): Promise<Blob | undefined> => {
  try {
    return await keeper.read(address);
  } catch (failure) {
    console.warn('An earlier instrument file cannot be read:', failure);
    return undefined;
  }
};

export const keepFile = async (address: string, file: Blob): Promise<void> => {
  try {
    await keeper.keep(address, file);
  } catch (failure) {
    console.warn('An instrument file cannot be kept:', failure);
  }
};
