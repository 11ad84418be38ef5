import { atStrike, BrokersAlias, type PositionsStoryRow } from '../../model';
import { logError } from '../../shell/logging/page';
import { strikeAway } from '../engines/heldPositions';
import { optionPrices } from '../engines/optionPrices';
import type { TickPage } from './tickPage';

const REACH = 40;
const PATIENCE = 5000;

/** The first strike outwards whose price is below the target, or missing. */
const walkToStrike = (
  row: PositionsStoryRow,
  target: number,
  priceAt: (strike: number) => number | undefined,
): number => {
  let steps = 1;
  while ((priceAt(strikeAway(row, steps)) ?? Number.NEGATIVE_INFINITY) >= target) steps += 1;
  return strikeAway(row, steps);
};

/** The nearest strike whose price is below the target, by halving: a price may cost a request. 0 for none. */
export const findPriceCheckStrike = async (
  row: PositionsStoryRow,
  target: number,
  priceAt: (strike: number) => Promise<number | undefined>,
): Promise<number> => {
  // The middle is rounded towards the lower strike, which for a put is the farther one.
  const round = row.derivativeType === 'CE' ? Math.floor : Math.ceil;
  let [near, far, best] = [0, REACH, 0];
  while (near <= far) {
    const steps = round((near + far) / 2);
    const strike = strikeAway(row, steps);
    const price = await priceAt(strike);
    if (price && price >= target) {
      near = steps + 1;
      continue;
    }
    // A strike without a price lies beyond those that trade.
    if (price) best = strike;
    far = steps - 1;
  }
  return best;
};

const search = async (row: PositionsStoryRow, target: number, page: TickPage): Promise<number> => {
  const { brokerName } = page.primary;
  const { idOf, priceOf } = await optionPrices(page.cache, brokerName);
  if (brokerName !== BrokersAlias.XTS)
    return walkToStrike(row, target, (strike) => priceOf(atStrike(row.tradingSymbol, strike)));
  return findPriceCheckStrike(row, target, async (strike) => {
    const symbol = atStrike(row.tradingSymbol, strike);
    const id = idOf(symbol);
    if (id && !priceOf(symbol)) await page.fetchQuote(Number(id));
    return priceOf(symbol);
  });
};

/** The strike that a price check sells after its exit. 0 when none is found in time, since the exit must go out. */
export const reentryStrike = (row: PositionsStoryRow, target: number, page: TickPage): Promise<number> =>
  new Promise((resolve) => {
    const timer = setTimeout(resolve, PATIENCE, 0);
    search(row, target, page)
      .catch((failure) => {
        logError('No strike was found for a price check', {
          position: row.tradingSymbol,
          failure: String(failure),
        });
        return 0;
      })
      .then((strike) => {
        clearTimeout(timer);
        resolve(strike);
      });
  });
