import type { BrokersAlias, TradingSymbol } from '../../model';
import type { BrokerRow } from '../brokerRows';
import type { LacksFill } from '../duties/memory';
import { heldOptions } from './heldOptions';
import { positionsFormats } from './table';

interface OptionRows {
  rows: BrokerRow[];
  /** All that has been bought and sold, in units. */
  traded: number;
}

/** Groups rows by option. A row that is no option of the program's is a group by itself. */
const rowsByOption = (broker: BrokersAlias, body: unknown): Map<unknown, OptionRows> => {
  const { rowsOf, withRows } = positionsFormats[broker];
  const byOption = new Map<unknown, OptionRows>();
  for (const row of rowsOf(body) ?? []) {
    const [held] = heldOptions(broker, withRows(undefined, [row]));
    const option = held?.tradingSymbol ?? row;
    const { rows, traded } = byOption.get(option) ?? { rows: [], traded: 0 };
    const units = held ? held.closedBuyQuantity + held.closedSellQuantity : 0;
    byOption.set(option, { rows: [...rows, row], traded: traded + units });
  }
  return byOption;
};

/**
 * The answer with known rows in place of older ones, or the answer itself if none is older. What has been traded in a
 * day only grows, so the row with more trades is newer. But the page may have counted a fill too many, so the orders
 * have to tell as well that the answer lacks one.
 */
export const withNewerRows = (
  broker: BrokersAlias,
  known: unknown,
  answer: unknown,
  lacksFill: LacksFill,
): unknown => {
  const answered = rowsByOption(broker, answer);
  const newer = [...rowsByOption(broker, known)].filter(
    ([option, { traded }]) =>
      traded > (answered.get(option)?.traded ?? 0) && lacksFill(answer, option as TradingSymbol),
  );
  if (newer.length === 0) return answer;
  const options = [...new Map([...answered, ...newer]).values()];
  return positionsFormats[broker].withRows(
    answer,
    options.flatMap(({ rows }) => rows),
  );
};

/** The positions without those in the given options. */
export const withoutOptions = (broker: BrokersAlias, body: unknown, options: Set<TradingSymbol>): unknown => {
  const all = rowsByOption(broker, body);
  const left = [...all].filter(([option]) => !options.has(option as TradingSymbol));
  if (left.length === all.size) return body;
  return positionsFormats[broker].withRows(
    body,
    left.flatMap(([, { rows }]) => rows),
  );
};

export const optionsIn = (broker: BrokersAlias, body: unknown): Set<TradingSymbol> =>
  new Set(heldOptions(broker, body).map(({ tradingSymbol }) => tradingSymbol));
