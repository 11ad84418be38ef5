import type { Ground } from '../ground';
import { XtsOrderStream } from './xts';

/** Everything that reports orders and trades. */
export interface OrderStreams {
  xts: XtsOrderStream;
}

export const openOrderStreams = (sandbox: Pick<Ground, 'server' | 'exchange' | 'faults'>): OrderStreams => ({
  xts: new XtsOrderStream(sandbox),
});
