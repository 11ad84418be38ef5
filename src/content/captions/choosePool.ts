import type { CaptionFigures } from '../records';
import { expiryDayCaptions } from './pools/expiryDay';
import { flatCaptions } from './pools/flat';
import { gaveBackProfitCaptions } from './pools/gaveBackProfit';
import { largeProfitCaptions } from './pools/largeProfit';
import { lossCaptions } from './pools/loss';
import { massiveProfitCaptions } from './pools/massiveProfit';
import { moderateProfitCaptions } from './pools/moderateProfit';
import { profitCaptions } from './pools/profit';
import { profitToLossCaptions } from './pools/profitToLoss';
import { rangeBoundCaptions } from './pools/rangeBound';
import { recoveryCaptions } from './pools/recovery';
import { trendDayCaptions } from './pools/trendDay';
import { volatileDayCaptions } from './pools/volatileDay';

/** Tuesday and Thursday, as `Date` counts them. */
const EXPIRY_WEEKDAYS = [2, 4];

/** The captions that fit the shape of the day. The shapes overlap: the first that fits counts. */
export const choosePool = (figures: CaptionFigures, weekday: number): readonly string[] => {
  const current = figures.current ?? 0;
  const high = figures.high ?? 0;
  const low = figures.low ?? 0;
  const range = high - low;

  if (current >= 25_000 || (high >= 40_000 && current > 15_000)) return massiveProfitCaptions;
  if (current >= 15_000 && high >= 20_000) return largeProfitCaptions;
  if (current > 8000 && current >= 0.85 * high) return trendDayCaptions;
  if (current > 500 && low < 0 && -low > 0.25 * current) return recoveryCaptions;
  if (current < -500 && high > 5000 && high - current > 6000) return profitToLossCaptions;
  if (current > 0 && high >= 5000 && current < 0.3 * high) return gaveBackProfitCaptions;
  if (high > 2000 && low < -2000 && range > 2.5 * Math.abs(current)) return volatileDayCaptions;
  if (current >= 0 && current <= 3000 && high < 4000 && low > -2000 && range < 5000)
    return rangeBoundCaptions;
  if (current >= 0 && EXPIRY_WEEKDAYS.includes(weekday)) return expiryDayCaptions;
  if (current >= 1500 && current < 8000) return moderateProfitCaptions;
  if (current > 500) return profitCaptions;
  if (current < -500) return lossCaptions;
  return flatCaptions;
};
