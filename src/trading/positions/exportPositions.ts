import type { QueryClient } from '@tanstack/react-query';
import dayjs from 'dayjs';
import { mtmKey, unrealizedMtmKey } from '../../execution';
import { quoteKey } from '../../marketdata';
import { type BrokerAccount, now, type PositionsStoryRow, positionsStoryKey } from '../../model';
import { downloadSheet, type SheetData } from '../export/downloadSheet';

/** Rupees or units with at most two decimals. */
const rounded = (figure: number): number => Math.round(figure * 100) / 100 || 0;

interface PricedPosition {
  row: PositionsStoryRow;
  price: number;
  /** The profit or loss of an open position; 0 when that is not known. */
  mtm: number;
}

const columns: [header: string, figureOf: (position: PricedPosition) => number][] = [
  ['LTP', ({ price }) => price],
  ['PnL', ({ row, mtm }) => mtm || row.realizedMtm],
  ['Net Qty', ({ row }) => row.netQuantity],
  ['Net Avg', ({ row }) => row.openTradePrice],
  ['Buy Qty', ({ row }) => row.closedBuyQuantity],
  ['Buy Avg Price', ({ row }) => row.avgBuyPrice],
  ['Buy Value', ({ row }) => boughtValue(row)],
  ['Sell Qty', ({ row }) => row.closedSellQuantity],
  ['Sell Avg Price', ({ row }) => row.avgSellPrice],
  ['Sell Value', ({ row }) => soldValue(row)],
  ['Net Value', ({ row, price }) => row.netQuantity * price],
  ['Total Turnover', ({ row }) => boughtValue(row) + soldValue(row)],
  ['Realized MTM', ({ row }) => row.realizedMtm],
  ['UnRealized MTM', ({ mtm }) => mtm],
];

const boughtValue = (row: PositionsStoryRow): number => row.closedBuyQuantity * row.avgBuyPrice;
const soldValue = (row: PositionsStoryRow): number => row.closedSellQuantity * row.avgSellPrice;

/** The sums of an account on top, its positions below, open and closed, whatever the screen filters out. */
export const positionsSheet = (
  cache: QueryClient,
  { id, interactiveUserId }: Pick<BrokerAccount, 'id' | 'interactiveUserId'>,
): SheetData => {
  const story = cache.getQueryData(positionsStoryKey(id))?.data ?? [];
  const positions = story.map((row) => ({
    row,
    price: (row.marketFeedId && cache.getQueryData(quoteKey(row.marketFeedId))) || 0,
    // The figure of a position stays in the cache when it closes.
    mtm: (row.netQuantity && cache.getQueryData(unrealizedMtmKey(row.tradingSymbol, id))) || 0,
  }));
  const sumOf = (figureOf: (position: PricedPosition) => number) =>
    rounded(positions.reduce((sum, position) => sum + (figureOf(position) || 0), 0));
  return [
    ['Date', new Date(now()).toLocaleDateString()],
    ['Broker', interactiveUserId ?? ''],
    ['Overall', 'MTM', 'Realized MTM', 'UnRealized MTM', '', 'Net Qty', 'Total Sell Qty', 'Total Buy Qty'],
    [
      '',
      rounded(cache.getQueryData(mtmKey(id))?.data ?? 0),
      sumOf(({ row }) => row.realizedMtm),
      sumOf(({ mtm }) => mtm),
      '',
      sumOf(({ row }) => row.netQuantity),
      sumOf(({ row }) => row.closedSellQuantity),
      sumOf(({ row }) => row.closedBuyQuantity),
    ],
    [],
    [],
    [],
    [],
    ['Instrument', ...columns.map(([header]) => header)],
    ...positions.map((position) => [
      position.row.tradingSymbol,
      ...columns.map(([, figureOf]) => rounded(figureOf(position))),
    ]),
  ];
};

/** Saves the account's positions as a spreadsheet. */
export const exportPositionsWorkbook = (cache: QueryClient, account: BrokerAccount): Promise<void> => {
  const time = dayjs(now()).format('YYYY-MM-DD HH:mm:ss');
  return downloadSheet(`Positions_${account.interactiveUserId ?? ''}_${time}.xlsx`, {
    name: 'Positions',
    rows: positionsSheet(cache, account),
    widths: [30, ...columns.map(() => 15)],
  });
};
