import type { BrokerRow } from '../brokerRows';

export const textOf = (frame: string | ArrayBuffer): string =>
  typeof frame === 'string' ? frame : new TextDecoder().decode(frame);

/** Every JSON part of a frame whose parts stand apart by blank lines. A part that is none costs no other. */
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

/** Nothing for a frame that is no JSON, such as a keep-alive's answer. */
export const messageIn = (frame: string | ArrayBuffer): BrokerRow | undefined => {
  try {
    return typeof frame === 'string' ? JSON.parse(frame) : undefined;
  } catch {
    return undefined;
  }
};
