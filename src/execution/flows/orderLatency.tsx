import { createContext, type ReactNode, useContext, useState } from 'react';

/** When the brokers answered the orders that the streams have not reported yet, by order id. */
export interface OrderLatencyStore {
  /** Keeps the first time given for an order. */
  setTimestamp: (orderId: string, time: number) => void;
  getTimestamp: (orderId: string) => number | undefined;
  deleteTimestamp: (orderId: string) => void;
  hasTimestamp: (orderId: string) => boolean;
  getAllTimestamps: () => Record<string, number>;
}

const createOrderLatencyStore = (): OrderLatencyStore => {
  const times = new Map<string, number>();
  return {
    setTimestamp: (orderId, time) => {
      if (!times.has(orderId)) times.set(orderId, time);
    },
    getTimestamp: (orderId) => times.get(orderId),
    deleteTimestamp: (orderId) => {
      times.delete(orderId);
    },
    hasTimestamp: (orderId) => times.has(orderId),
    getAllTimestamps: () => Object.fromEntries(times),
  };
};

const OrderLatencyContext = createContext<OrderLatencyStore | null>(null);

export const OrderLatencyProvider = ({ children }: { children: ReactNode }) => {
  const [store] = useState(createOrderLatencyStore);
  return <OrderLatencyContext value={store}>{children}</OrderLatencyContext>;
};

export const useOrderLatency = (): OrderLatencyStore => {
  const store = useContext(OrderLatencyContext);
  if (!store) throw new Error('useOrderLatency must be used within an OrderLatencyProvider');
  return store;
};
