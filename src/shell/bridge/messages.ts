/**
 * What the bridge and the desktop layer say to each other. Each side sends JSON text, so a missing value is
 * left out and never `undefined`.
 */
export type FromPage =
  | [kind: 'send', channel: string, values: unknown[]]
  | [kind: 'invoke', id: string, channel: string, values: unknown[]]
  | [kind: 'open', address: string]
  | [kind: 'boxClosed', id: number];

export type ToPage =
  | [kind: 'push', channel: string, values: unknown[]]
  | [kind: 'answer', id: string, result?: unknown]
  | [kind: 'failure', id: string, error: string]
  | [kind: 'port', name: string]
  | [kind: 'box', id: number, title: string, message: string]
  | [kind: 'notify', id: number, title: string, body: string]
  | [kind: 'endNotice', id: number];

/** Names in the page's global scope. The bridge removes the first before any other script runs. */
export const SEND = '__pavonaSend';
export const RECEIVE = '__pavonaReceive';

/** The worker that hands values from the main process on into a message port of the page. */
export const PORT_WORKER = 'portWorker.js';
