import { keepFilesWith } from '../../model/page';
import type { IpcBridge } from '../../shell/bridge/page';

/** Lets the main process keep the instrument files, because what this window stores is gone when the program ends. */
export const keepInstrumentFiles = (bridge: IpcBridge): void =>
  keepFilesWith({
    read: async (address) => {
      const content = await bridge.invoke('keptInstrumentFile', address);
      return content === null ? undefined : unpack(content);
    },
    keep: async (address, file) => bridge.invoke('keepInstrumentFile', address, await pack(file)),
  });

/** Packs a file into a text, because the bridge carries nothing else. Packed, a file is a tenth as long. */
const pack = async (file: Blob): Promise<string> => {
  const packed = file.stream().pipeThrough(new CompressionStream('gzip'));
  return base64Of(await new Response(packed).blob());
};

const base64Of = (file: Blob): Promise<string> =>
  new Promise((settle, fail) => {
    const reader = new FileReader();
    reader.onload = () => settle(String(reader.result).replace(/^.*,/, ''));
    reader.onerror = () => fail(reader.error);
    reader.readAsDataURL(file);
  });

const unpack = (content: string): Promise<Blob> => {
  const bytes = Uint8Array.from(atob(content), (character) => character.charCodeAt(0));
  return new Response(new Blob([bytes]).stream().pipeThrough(new DecompressionStream('gzip'))).blob();
};
