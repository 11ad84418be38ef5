import type { QueryClient } from '@tanstack/react-query';
import { formatDate, type PriceRuleRow } from '../../../model';
import {
  initialPriceRule,
  useInstrumentStoreContext,
  useOrderStoreContext,
  usePositionStories,
  useWhenChanged,
} from '../../../model/page';
import { isOfKind, readDescriptions } from '../../descriptions';
import { isResetRulesKey } from '../../keys';
import { numberedRows } from '../../numberedRows';
import { useIsResetRules } from '../../ruleEntries';
import { finishPriceRules } from '../../ticks/priceRules';
import { useTickPage } from '../../ticks/useTickPage';
import { isSelected, isShort, selectedShorts, selectionOf, storyOf } from '../heldPositions';
import { useWhenFlat } from '../useWhenFlat';
import { type PriceBook, rollPriceDiffRules, storedStrikesOf } from './differenceBook';
import { cleanupPriceRules, protectShorts } from './priceBook';
import { isSamePair, readDiffRules } from './priceRecords';

const hasBandRules = (cache: QueryClient): boolean =>
  readDescriptions(cache).some((line) => isOfKind(line, 'Straddle', 'Strangle'));

/** The values by which selected shorts get their rules: those of the last submit, not those typed since. */
const standingValues = (rows: readonly PriceRuleRow[], cache: QueryClient) => {
  const values = rows.find(({ submitted }) => submitted)?.submitted;
  if (!values || hasBandRules(cache) || cache.getQueryData(isResetRulesKey)) return undefined;
  const { underlying, expiry } = selectionOf(cache);
  const hasLine = readDescriptions(cache).some((line) =>
    isOfKind(line, 'PriceCheck', 'PriceAction', 'RangeCheck'),
  );
  return hasLine || (values.underlying === underlying && values.expiry === expiry) ? values : undefined;
};

/** New shorts get their rules, closed ones lose them, and a difference rule follows its legs. */
export const followShorts = (rows: readonly PriceRuleRow[], book: PriceBook): void => {
  const { cache, positions } = book;
  const values = standingValues(rows, cache);
  const hasShorts = selectedShorts(positions, selectionOf(cache)).length > 0;
  if (values && hasShorts) protectShorts(values, book, { isRerun: true });
  else if (!hasBandRules(cache)) cleanupPriceRules(book);
  rollPriceDiffRules(book);
};

/** Ends the rules after the last short has gone for good. A difference rule of another underlying keeps its row. */
export const endPriceRules = (rows: readonly PriceRuleRow[], book: PriceBook): void => {
  const values = standingValues(rows, book.cache);
  if (!values) return;
  protectShorts(values, book, { isRerun: true });
  const living = readDiffRules(book.cache);
  const isLiving = (row: PriceRuleRow) => living.some((rule) => isSamePair(rule, storedStrikesOf(row)));
  book.setRows((present) => numberedRows(present.filter(isLiving), initialPriceRule));
};

/** Keeps the price rules and the rows of their form in line with the positions, whatever tab is shown. */
export const usePriceRuleKeeping = (): void => {
  const pageNow = useTickPage();
  const { cache } = pageNow();
  const { primaryBroker, instrumentName, instrumentExpiry } = useInstrumentStoreContext();
  const { priceRules: rows, setPriceRules: setRows } = useOrderStoreContext();
  const { data: story } = usePositionStories(primaryBroker.id);
  const { data: isReset } = useIsResetRules();
  const bookNow = (): PriceBook => ({ cache, positions: storyOf(cache, primaryBroker.id) ?? [], setRows });

  useWhenChanged([isReset], () => {
    if (isReset) setRows([initialPriceRule]);
  });
  useWhenChanged([story], () => {
    if (!story) return;
    const book = bookNow();
    // Fired rules end here, too: a closed option may not trade for a while, and on paper this sells the new strike.
    for (const row of book.positions) finishPriceRules(row, pageNow());
    followShorts(rows, book);
  });
  const selection = { underlying: instrumentName, expiry: formatDate(instrumentExpiry) };
  useWhenFlat(
    (row) => isShort(row) && isSelected(row, selection),
    () => endPriceRules(rows, bookNow()),
  );
};
