import { notifyManager } from '@tanstack/react-query';
import { nextTask } from '../../model/page';
import { logError } from '../../shell/logging/page';
import type { InteractivePortMessage } from '../records';

/** What takes the order and trade events of one account. */
interface MessageHandlers {
  updatedOrder(message: unknown): void;
  updatedTrade(message: unknown): void;
  updatedPosition(message: unknown): void;
}

/** An event of any broker's stream. */
export interface StreamMessage extends Omit<InteractivePortMessage, 'type'> {
  type: InteractivePortMessage['type'] | 'POSITION';
}

/** By account id. Events of an account without handlers are dropped. */
const brokerMessageHandlers = new Map<number, MessageHandlers>();

/** Gives an account's events to its handlers until the returned function is called. */
export const handleMessagesOf = (accountId: number, handlers: MessageHandlers): (() => void) => {
  brokerMessageHandlers.set(accountId, handlers);
  return () => {
    if (brokerMessageHandlers.get(accountId) === handlers) brokerMessageHandlers.delete(accountId);
  };
};

const dispatch = ({ type, brokerId, payload }: StreamMessage): void => {
  try {
    const handlers = brokerMessageHandlers.get(Number(brokerId));
    if (type === 'ORDER') handlers?.updatedOrder(payload);
    else if (type === 'TRADE') handlers?.updatedTrade(payload);
    else if (type === 'POSITION') handlers?.updatedPosition(payload);
  } catch (failure) {
    logError('An order event could not be handled', { brokerId, payload, failure: String(failure) });
  }
};

/** A basket on many accounts brings hundreds of events at once. A timer or a price may wait for two such slices. */
const SLICE_MS = 4;

const waiting: StreamMessage[] = [];
let isWorking = false;

/** Takes in an event of any account. They are handled in the order in which they come. */
export const takeMessage = (message: StreamMessage): void => {
  waiting.push(message);
  if (!isWorking) void workOff();
};

const workOff = async (): Promise<void> => {
  isWorking = true;
  while (waiting.length > 0) {
    await nextTask();
    const end = performance.now() + SLICE_MS;
    // Screens that show the books are told of a whole slice at once.
    notifyManager.batch(() => {
      while (waiting.length > 0 && performance.now() < end) dispatch(waiting.shift()!);
    });
  }
  isWorking = false;
};
