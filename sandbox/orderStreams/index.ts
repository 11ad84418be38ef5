import type { Sandbox } from '../index';
import { XtsOrderStream } from './xts';

/** Everything that reports orders and trades. */
export interface OrderStreams {
  xts: XtsOrderStream;
}

export const openOrderStreams = (sandbox: Pick<Sandbox, 'server' | 'exchange' | 'faults'>): OrderStreams => ({
  xts: new XtsOrderStream(sandbox),
});
