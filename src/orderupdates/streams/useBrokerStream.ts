import { useEffect, useRef, useState } from 'react';
import type { BrokerAccount } from '../../model';
import { getInstrumentData } from '../../model/page';
import type { StreamFormat } from '../duties/format';
import { handleMessagesOf, type StreamMessage, takeMessage } from './messages';
import { useOrderStream } from './useOrderStream';

/** What a connection tells its account's stream. */
export interface StreamEnd {
  /** False until the day's books and the instrument lists are known; messages are dropped meanwhile. */
  isReady: boolean;
  /** The broker reports orders from now on. */
  joined(): void;
  left(): void;
  take(type: StreamMessage['type'], payload: unknown): void;
}

/** The stream of an account whose broker names options in its own way, for a connection to feed. */
export const useBrokerStream = (account: BrokerAccount, format: StreamFormat): StreamEnd => {
  const dayKnown = useOrderStream(account, format);
  const stream = useAreInstrumentsAsked() ? dayKnown : undefined;
  const isJoined = useRef(false);

  useEffect(() => {
    if (!stream) return;
    // Where the socket also carries prices it was open before the stream was ready.
    if (isJoined.current) void stream.joined();
    return handleMessagesOf(account.id, stream);
  }, [stream, account.id]);

  return {
    isReady: stream !== undefined,
    joined: () => {
      isJoined.current = true;
      void stream?.joined();
    },
    left: () => {
      isJoined.current = false;
    },
    take: (type, payload) => takeMessage({ type, brokerId: account.id, payload }),
  };
};

/** True also when the lists could not be loaded: the books are kept without them. */
const useAreInstrumentsAsked = (): boolean => {
  const [areAsked, setAsked] = useState(false);
  useEffect(() => void getInstrumentData().then(() => setAsked(true)), []);
  return areAsked;
};
