import { useState } from 'react';

/** Whether a piece of work is under way, and the function that runs one. */
export const useBusy = () => {
  const [isBusy, setBusy] = useState(false);
  const run = async (work: () => Promise<void>): Promise<void> => {
    setBusy(true);
    try {
      await work();
    } finally {
      setBusy(false);
    }
  };
  return [isBusy, run] as const;
};
