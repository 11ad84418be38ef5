import type { BrokerRow } from '../brokerRows';

export const textOf = (frame: string | ArrayBuffer): string =>
  typeof frame === 'string' ? frame : new TextDecoder().decode(frame);

/** The JSON parts of a frame, separated by blank lines. Only a part that is no JSON is left out. */
export const partsOf = (frame: string | ArrayBuffer): BrokerRow[] =>
  textOf(frame)
    .trim()
    .split('\n\n')
    .flatMap((part) => {
      try {
        return [JSON.parse(part) ?? {}];
      } catch (failure) {
        console.error('Failed to parse JSON:', failure);
        return [];
      }
    });

/** The JSON message of a frame. Undefined for a frame that is no JSON, such as the answer to a keep-alive. */
export const messageIn = (frame: string | ArrayBuffer): BrokerRow | undefined => {
  try {
    return typeof frame === 'string' ? JSON.parse(frame) : undefined;
  } catch {
    return undefined;
  }
};
