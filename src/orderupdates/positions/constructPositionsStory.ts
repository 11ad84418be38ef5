import { type QueryClient, replaceEqualDeep } from '@tanstack/react-query';
import { orderBookKey } from '../../execution';
import { arePaperOrdersAnswered } from '../../execution/reports';
import {
  type BrokerAccount,
  BrokersAlias,
  type InstrumentData,
  type InstrumentId,
  InstrumentIntervals,
  type PositionsStory,
  type PositionsStoryRow,
  positionsStoryKey,
  setting,
  streamAccountLabel,
  type TradingSymbol,
  userSettingsKey,
  utcDay,
} from '../../model';
import { getInstrumentData, type InstrumentStore, instrumentsOf } from '../../model/page';
import { logWarn } from '../../shell/logging/page';
import type { BrokerRow } from '../brokerRows';
import { memoryOf } from '../duties/memory';
import { positionsKey } from '../keys';
import { forgetEnded } from './endedPositions';
import { hiddenUnits, openOfToday, rowsOfToday } from './hiddenPositions';
import { carryPaperLevels } from './paperLevels';
import { paperTrade } from './paperTrade';
import { type StoryMarket, storyRow } from './storyRow';
import { positionsFormats } from './table';

/** Builds the story of one account from its cached positions, or that of a paper account from its orders. */
export const constructPositionsStory = async (
  cache: QueryClient,
  lookupBroker: BrokersAlias,
  account: BrokerAccount,
  primary: BrokerAccount,
  setCustomStrikePriceMapper?: InstrumentStore['setCustomStrikePriceMapper'],
): Promise<PositionsStory> => {
  const instruments = await getInstrumentData();
  const settings = cache.getQueryData(userSettingsKey);
  const isPaper = Boolean(account.isPaperTrade) || account.brokerName === BrokersAlias.PAPERTRADE;
  const brokerName = isPaper ? BrokersAlias.PAPERTRADE : account.brokerName;
  const listed = isPaper ? undefined : cache.getQueryData(positionsKey(account.id));
  const answer = isPaper ? cache.getQueryData(orderBookKey(account.id)) : listed;
  const market = {
    instruments,
    feedBroker: primary.brokerName,
    lookupBroker,
    movesByExchangeInterval:
      setting(settings, 'moveToOrginalInterval') && brokerName !== BrokersAlias.MULTITRADE,
    initialMoveTo: setting(settings, 'initial_move_to'),
  };
  const { rows: traded, unreadable } = buildStory(brokerName, answer?.data, market);
  if (isPaper) carryPaperLevels(cache, paperTrade.rowsOf(answer?.data) ?? [], traded);
  else memoryOf(cache, account.id).positionsOfStory = answer?.data;
  const hidden = hiddenUnits(cache, { ...account, brokerName });
  const asHeld = (row: PositionsStoryRow) => {
    const netQuantity = openOfToday(row, hidden);
    return netQuantity === row.netQuantity ? row : storyRow({ ...row, netQuantity }, market);
  };
  const rows = hidden.size === 0 ? traded : traded.map(asHeld);
  for (const reason of unreadable) reportOnce(account, reason);
  if (account.id !== primary.id) setCustomStrikePriceMapper?.((known) => withSymbolsOf(rows, known));
  // As long as paper orders are unanswered, a paper position may only seem to have ended, and still need its levels.
  else if (!isPaper || arePaperOrdersAnswered()) forgetEnded(cache, account.id, rows);
  const tradingDay = isPaper ? utcDay() : listed?.list && (listed.tradingDay ?? '');
  const ofToday = rowsOfToday(cache, brokerName, answer?.data, rows);
  const story = { data: rows, ...(ofToday && { ofToday }), ...(tradingDay !== undefined && { tradingDay }) };
  return withKnownRows(story, cache.getQueryData(positionsStoryKey(account.id)));
};

/**
 * A row that cannot be read is left out, with the reason; the others still count. Some brokers' options, or their ids,
 * are known only from the instrument list: without it the story fails, because no level could be kept for them.
 */
export const buildStory = (
  brokerName: BrokersAlias,
  body: unknown,
  market: StoryMarket,
): { rows: PositionsStoryRow[]; unreadable: string[] } => {
  const { rowsOf, isTraded, merge, read } = positionsFormats[brokerName];
  const finished = finishedRows(brokerName, market);
  const unreadable: string[] = [];
  const toStory = (row: BrokerRow): PositionsStoryRow[] => {
    if (isTraded && !isTraded(row)) return [];
    const held = read(row, market.instruments);
    return held ? [storyRow(held, market)] : [];
  };
  const all = rowsOf(body) ?? [];
  const merged = merge ? merge(all, market) : all;
  const rows = merged.flatMap((row) => {
    const known = finished.get(row);
    if (known) return known;
    try {
      const story = toStory(row);
      finished.set(row, story);
      return story;
    } catch (failure) {
      unreadable.push(String(failure));
      return [];
    }
  });
  const isNoneKnown = rows.every(({ instrumentId }) => instrumentId === 0);
  const isUnread = isNoneKnown && merged.some((row) => !isTraded || isTraded(row));
  if (isUnread && instrumentsOf(market.instruments, brokerName).isEmpty)
    throw new Error('The positions cannot be read without the instrument list.');
  return { rows, unreadable };
};

/** Keeps unchanged rows as the same objects, so that screens draw a story or a row again only once it has changed. */
const withKnownRows = (story: PositionsStory, last: PositionsStory = { data: [] }): PositionsStory => {
  const known = last.data;
  const data = story.data.map((row, place) =>
    replaceEqualDeep(known[place], row) === known[place] ? known[place]! : row,
  );
  const ofToday = story.ofToday && replaceEqualDeep(last.ofToday, story.ofToday);
  const isSame = data.length === known.length && data.every((row, place) => row === known[place]);
  const isAllSame = isSame && ofToday === last.ofToday && story.tradingDay === last.tradingDay;
  return isAllSame ? last : { ...story, data, ...(ofToday && { ofToday }) };
};

type FinishedRows = WeakMap<BrokerRow, PositionsStoryRow[]>;

const finishedByMarket = new WeakMap<InstrumentData, Map<string, FinishedRows>>();

/** Story rows that were built under the same terms. A fill changes one of hundreds, and only that is built again. */
const finishedRows = (brokerName: BrokersAlias, { instruments, ...terms }: StoryMarket): FinishedRows => {
  const byTerms = finishedByMarket.get(instruments) ?? new Map<string, FinishedRows>();
  const key = JSON.stringify([brokerName, terms, InstrumentIntervals]);
  const rows = byTerms.get(key) ?? new WeakMap();
  finishedByMarket.set(instruments, byTerms.set(key, rows));
  return rows;
};

/** A story is built with every fill, but the log names an unreadable row only once. */
const reported = new Set<string>();

const reportOnce = (account: BrokerAccount, reason: string): void => {
  const message = `${streamAccountLabel(account)}: a position cannot be shown`;
  if (reported.has(message + reason)) return;
  reported.add(message + reason);
  logWarn(message, { reason });
};

/** Lets the primary's feed price options that only another account holds. Known ids stay as they are. */
const withSymbolsOf = (
  rows: PositionsStoryRow[],
  known: Map<TradingSymbol, InstrumentId>,
): Map<TradingSymbol, InstrumentId> => {
  const added = rows.filter((row) => row.marketFeedId && !known.has(row.tradingSymbol));
  if (added.length === 0) return known;
  return new Map([...known, ...added.map((row) => [row.tradingSymbol, row.marketFeedId!] as const)]);
};
