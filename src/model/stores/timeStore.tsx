import { createContext, type ReactNode, type RefObject, useContext, useMemo, useState } from 'react';
import { type Setters, useStoreValues } from './useStoreValues';

/** Shared by code that runs at different times; changing one redraws nothing. */
interface TimeCells {
  /** Raised while such orders go out, so that they do not go out twice. */
  isDeltaExecutingRef: RefObject<boolean>;
  isExecutingSlRef: RefObject<boolean>;
}

interface TimeValues {
  /** Seconds to the next automatic reconcile, as shown. */
  reconcileTimer: number;
  isReconcileDone: boolean;
  /** The user asks for an auto-delta run now. */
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
