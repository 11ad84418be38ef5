import { WebSocket } from 'ws';

// Libraries take their sockets and buffers when they load, and jsdom's do not go together with Node's. A test
// of a page therefore loads this first: await vi.hoisted(() => import('…/testing/nodeSockets')).
globalThis.WebSocket = WebSocket as never;
globalThis.Uint8Array = Object.getPrototypeOf(Buffer);
globalThis.ArrayBuffer = Buffer.alloc(1).buffer.constructor as ArrayBufferConstructor;
