import { createContext, type ReactNode, useContext, useState, useSyncExternalStore } from 'react';
import type { InstrumentId, InstrumentToSubscribe, XtsInstrumentRef } from './records';

/** What the XTS market session has subscribed, and what it is to subscribe. */
interface SubscriptionLists {
  /** Ids of the option chain's instruments that the server has accepted. */
  subScribedInstruments: number[];
  /** Ids accepted for the legs of open positions and the strikes beside them. */
  positionInstruments: number[];
  /** What other parts of the program want priced. Sent whenever the feed joins, and never emptied. */
  instrumentsToSubscribe: InstrumentToSubscribe[];
  /** Everything subscribed in this session, to be subscribed again when the feed comes back. */
  reSubscribe: XtsInstrumentRef[];
  /** Ids that the server had no room for when it was last asked. Some may be sent, because it refuses a request whole. */
  refused: InstrumentId[];
  /** Ids that the server has accepted in this session, and goes on sending. */
  accepted: InstrumentId[];
}

/** The instruments whose prices the XTS server sends in this session. */
export const sentInstruments = ({
  reSubscribe,
  instrumentsToSubscribe,
  refused,
  accepted,
}: SubscriptionLists): InstrumentId[] => {
  const asked = [
    ...reSubscribe.map(({ exchangeInstrumentID }) => exchangeInstrumentID),
    ...instrumentsToSubscribe.map(({ instrumentId }) => Number(instrumentId)),
  ];
  const unsent = new Set(refused);
  for (const id of accepted) unsent.delete(id);
  return asked.filter((id) => !unsent.has(id));
};

/** Takes a new list, or makes one from the list as it stands. */
type Setter<List> = (next: List | ((current: List) => List)) => void;

export interface InstrumentTokenStore extends SubscriptionLists {
  setSubScribedInstruments: Setter<number[]>;
  setPositionInstruments: Setter<number[]>;
  setInstrumentsToSubscribe: Setter<InstrumentToSubscribe[]>;
  setReSubscribe: Setter<XtsInstrumentRef[]>;
  setRefused: Setter<InstrumentId[]>;
  setAccepted: Setter<InstrumentId[]>;
  /** The lists as they are now, not as they were when the caller was drawn. */
  current: () => SubscriptionLists;
}

const createStore = () => {
  const listeners = new Set<() => void>();
  let store: InstrumentTokenStore;

  const setterOf =
    <Name extends keyof SubscriptionLists>(name: Name): Setter<SubscriptionLists[Name]> =>
    (next) => {
      const list = typeof next === 'function' ? next(store[name]) : next;
      if (list === store[name]) return;
      store = { ...store, [name]: list };
      for (const listener of listeners) listener();
    };

  store = {
    subScribedInstruments: [],
    positionInstruments: [],
    instrumentsToSubscribe: [],
    reSubscribe: [],
    refused: [],
    accepted: [],
    setSubScribedInstruments: setterOf('subScribedInstruments'),
    setPositionInstruments: setterOf('positionInstruments'),
    setInstrumentsToSubscribe: setterOf('instrumentsToSubscribe'),
    setReSubscribe: setterOf('reSubscribe'),
    setRefused: setterOf('refused'),
    setAccepted: setterOf('accepted'),
    current: () => store,
  };
  return {
    read: () => store,
    subscribe: (listener: () => void) => {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
};

const InstrumentTokenStoreContext = createContext<ReturnType<typeof createStore> | null>(null);

export const InstrumentTokenStoreProvider = ({ children }: { children: ReactNode }) => {
  const [store] = useState(createStore);
  return <InstrumentTokenStoreContext value={store}>{children}</InstrumentTokenStoreContext>;
};

export const useInstrumentTokenStoreContext = (): InstrumentTokenStore => {
  const store = useContext(InstrumentTokenStoreContext);
  if (!store)
    throw new Error('useInstrumentTokenStoreContext must be used within an InstrumentTokenStoreProvider');
  return useSyncExternalStore(store.subscribe, store.read);
};
