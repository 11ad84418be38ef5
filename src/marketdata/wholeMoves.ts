import { useCallback, useEffect, useEffectEvent, useState } from 'react';
import { createBatch } from './batch';
import type { InstrumentId, PriceBatch } from './records';
import { useTickRoutine } from './ticks';

/** Takes in prices as a broker sends them, and hands on together those of one move of the market. */
export const useWholeMoves = (): ((prices: PriceBatch) => void) => {
  const takeTicks = useEffectEvent(useTickRoutine());
  const [batch] = useState(() => createBatch<InstrumentId, number>((prices) => takeTicks(prices)));
  useEffect(() => {
    batch.start();
    return batch.stop;
  }, [batch]);
  return useCallback(
    (prices) => {
      for (const [id, price] of prices) batch.set(id, price);
    },
    [batch],
  );
};
