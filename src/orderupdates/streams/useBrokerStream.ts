import { useEffect, useRef, useState } from 'react';
import type { BrokerAccount } from '../../model';
import { getInstrumentData } from '../../model/page';
import type { StreamFormat } from '../duties/format';
import { handleMessagesOf, type StreamMessage, takeMessage } from './messages';
import { useOrderStream } from './useOrderStream';

/** What a connection tells its account's stream. */
export interface StreamEnd {
  /** The broker reports orders from now on. */
  joined(): void;
  left(): void;
  take(type: StreamMessage['type'], payload: unknown): void;
}

/**
 * The stream of an account whose broker has its own names for options. A connection feeds it. Messages that come before
 * the instrument lists are dropped, because the books tell of them later.
 */
export const useBrokerStream = (account: BrokerAccount, format: StreamFormat): StreamEnd => {
  const stream = useOrderStream(account, format);
  const areInstrumentsAsked = useAreInstrumentsAsked();
  const isReady = useRef(false);
  const isJoined = useRef(false);

  useEffect(() => {
    if (!areInstrumentsAsked) return;
    isReady.current = true;
    if (isJoined.current) void stream.joined();
    return handleMessagesOf(account.id, stream);
  }, [stream, areInstrumentsAsked, account.id]);

  return {
    joined: () => {
      isJoined.current = true;
      if (isReady.current) void stream.joined();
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
