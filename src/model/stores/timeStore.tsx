import { createContext, type ReactNode, type RefObject, useContext, useMemo, useState } from 'react';
import { type Setters, useStoreValues } from './useStoreValues';

/** Flags that code shares across the page. Changing one redraws nothing. */
interface TimeCells {
  /** Auto delta waits while this is up: until five seconds after the last order update or auto-delta execution. */
  isDeltaExecutingRef: RefObject<boolean>;
  /** The broker's stop-loss orders are not checked while this is up: until five seconds after the last order update. */
  isExecutingSlRef: RefObject<boolean>;
}

interface TimeValues {
  /** Seconds to the next automatic reconcile, as shown. */
  reconcileTimer: number;
  isReconcileDone: boolean;
  /** The user has asked for an auto-delta run at once. */
  autoDeltaButtonClicked: boolean;
}

interface TimeStore extends TimeCells, TimeValues, Setters<TimeValues> {}

const TimeStoreContext = createContext<TimeStore | null>(null);

const newCells = (): TimeCells => ({
  isDeltaExecutingRef: { current: false },
  isExecutingSlRef: { current: false },
});

export const TimeStoreProvider = ({ children }: { children: ReactNode }) => {
  const [cells] = useState(newCells);
  const values = useStoreValues<TimeValues>(() => ({
    reconcileTimer: 0,
    isReconcileDone: true,
    autoDeltaButtonClicked: false,
  }));
  const store = useMemo(() => ({ ...cells, ...values }), [cells, values]);
  return <TimeStoreContext value={store}>{children}</TimeStoreContext>;
};

export const useTimeStoreContext = (): TimeStore => {
  const store = useContext(TimeStoreContext);
  if (!store) throw new Error('useTimeStoreContext must be used within a TimeStoreProvider');
  return store;
};
