import { afterEach, expect, it, vi } from 'vitest';
import type { OrderLeg } from '../../execution';
import { noteRefusal } from '../../execution/reports';
import { createQueryCache } from '../../model/page';
import { noteOrdered, refusedCorrections } from './refusedCorrections';

afterEach(() => {
  vi.useRealTimers();
});

it('leaves what a broker refuses to the next pass, and then ever less often', () => {
  vi.useFakeTimers();
  const cache = createQueryCache();
  const leg: OrderLeg = { tradingSymbol: 'NIFTY 18AUG2026 CE 24500', action: 'SELL', netQuantity: 65 };
  const orderedIn: number[] = [];
  // The shortest pause that the settings allow, and the pass itself.
  for (let pass = 0; pass < 200; pass++, vi.advanceTimersByTime(5500)) {
    const [refused] = refusedCorrections(cache, 2, [leg]);
    if (performance.now() < (refused?.until ?? 0)) continue;
    orderedIn.push(pass);
    noteOrdered(cache, 2, [leg]);
    noteRefusal(cache, 2, { side: 'SELL', tradingSymbol: leg.tradingSymbol }, 'RMS: margin exceeds');
  }
  const pauses = orderedIn.slice(1).map((pass, place) => pass - orderedIn[place]!);
  expect(pauses[0]).toBe(1);
  expect(pauses).toEqual(pauses.toSorted((one, other) => one - other));
  expect(pauses.at(-1)).toBe(Math.ceil(300 / 5.5));
});
