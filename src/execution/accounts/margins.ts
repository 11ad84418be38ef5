import type { QueryClient } from '@tanstack/react-query';
import { readQuote } from '../../marketdata';
import {
  type BrokerAccount,
  BrokersAlias,
  type LiveBrokerKind,
  positionsStoryKey,
  shownAccount,
} from '../../model';
import { balanceKey, mtmKey } from '../keys';
import type { BrokerMargins, BrokerWisePositions, PricedPosition } from '../records';
import { positionFiguresOf } from './positionFigures';

type Funds = Record<string, unknown>;

const part = (record: unknown, ...path: string[]): Funds => {
  let inner = record;
  for (const name of path) inner = (inner as Funds | null | undefined)?.[name];
  return (inner ?? {}) as Funds;
};

const rupees = (record: Funds, ...fields: string[]): number =>
  fields.reduce((sum, field) => sum + (Number(record[field]) || 0), 0);

type Margins = [total: number, available: number, utilized: number];

/** What the cached funds of an account say, by its broker's own names. */
const readers: Record<LiveBrokerKind, (funds: unknown) => Margins> = {
  [BrokersAlias.XTS]: (funds) => {
    const limits = part(funds, 'RMSSubLimits');
    return [
      rupees(limits, 'cashAvailable'),
      rupees(limits, 'netMarginAvailable'),
      rupees(limits, 'marginUtilized'),
    ];
  },
  [BrokersAlias.UPSTOX]: (funds) => {
    const equity = part(funds, 'data', 'data', 'equity');
    return [
      rupees(equity, 'available_margin', 'used_margin'),
      rupees(equity, 'available_margin'),
      rupees(equity, 'used_margin'),
    ];
  },
  [BrokersAlias.ANGLEONE]: (funds) => {
    const limits = part(funds, 'data', 'data');
    return [
      rupees(limits, 'availablecash', 'utiliseddebits'),
      rupees(limits, 'availablecash'),
      rupees(limits, 'utiliseddebits'),
    ];
  },
  [BrokersAlias.Zerodha]: (funds) => {
    const equity = part(funds, 'data', 'data', 'equity');
    const available = part(equity, 'available');
    return [
      rupees(available, 'cash'),
      rupees(available, 'live_balance'),
      rupees(part(equity, 'utilised'), 'debits'),
    ];
  },
  [BrokersAlias.MULTITRADE]: (funds) => {
    const deposit = part(funds, 'data', 'data', 'DEPOSIT');
    return [
      rupees(part(deposit, 'available'), 'cash'),
      rupees(deposit, 'net'),
      rupees(part(deposit, 'utilized'), 'debits'),
    ];
  },
  [BrokersAlias.GREEK]: (funds) => {
    const limits = part(funds, 'data', 'response', 'data');
    const total = rupees(limits, 'availFund');
    const utilized = rupees(limits, 'utilizedFund');
    return [total, total - utilized, utilized];
  },
  [BrokersAlias.KAMBALA]: (funds) => {
    const reply = part(funds, 'data');
    const limits = part(reply.data ?? reply);
    const total = rupees(
      limits,
      ...[
        'cash',
        'payin',
        'payout',
        'daycash',
        'unclearedcash',
        'brkcollamt',
        'collateral',
        'aux_brkcollamt',
      ],
    );
    const utilized = rupees(limits, 'marginused');
    return [total, total - utilized, utilized];
  },
  [BrokersAlias.KOTAK]: (funds) => {
    const limits = part(funds, 'data');
    return [rupees(limits, 'Net', 'MarginUsed'), rupees(limits, 'Net'), rupees(limits, 'MarginUsed')];
  },
};

/** An account's margins from its cached funds; zero where nothing is known. */
export const getMargins = (
  cache: QueryClient,
  { id, brokerName }: Pick<BrokerAccount, 'id' | 'brokerName'>,
): BrokerMargins => {
  if (brokerName === BrokersAlias.PAPERTRADE) {
    return { total: '9999999999', available: '9999999999', utilized: '0' };
  }
  const read = readers[brokerName];
  if (!read) return { total: '0', available: '0', utilized: '0' };
  const [total, available, utilized] = read(cache.getQueryData(balanceKey(id)));
  return { total: total.toFixed(1), available: available.toFixed(1), utilized: utilized.toFixed(1) };
};

/** The whole rows would be four times as much to send, several times a second, on the way that the orders take. */
const pricedPositions = (cache: QueryClient, accountId: number): PricedPosition[] => {
  const figures = positionFiguresOf(accountId);
  return (cache.getQueryData(positionsStoryKey(accountId))?.data ?? []).map((row) => ({
    tradingSymbol: row.tradingSymbol,
    instrument: row.instrument,
    expiry: row.expiry,
    derivativeType: row.derivativeType,
    strikePrice: row.strikePrice,
    netQuantity: row.netQuantity,
    avgBuyPrice: row.avgBuyPrice,
    avgSellPrice: row.avgSellPrice,
    closedBuyQuantity: row.closedBuyQuantity,
    closedSellQuantity: row.closedSellQuantity,
    ltp: (row.marketFeedId && readQuote(cache, row.marketFeedId)) || 0,
    pnl: (row.netQuantity && figures.read(cache, row.tradingSymbol)) || 0,
  }));
};

/** The accounts as the broker positions window shows them. */
export const getBrokerWisePositions = (
  accounts: readonly BrokerAccount[],
  cache: QueryClient,
): BrokerWisePositions[] =>
  accounts.map((account) => ({
    brokerDetails: shownAccount(account),
    brokerId: account.id,
    positions: pricedPositions(cache, account.id),
    isUnread: !cache.getQueryData(positionsStoryKey(account.id)),
    mtm: cache.getQueryData(mtmKey(account.id)) ?? null,
    brokerName: account.brokerName ?? '',
    multiplier: account.multiplier ?? 0,
    nifty_multiplier: account.nifty_multiplier ?? null,
    sensex_multiplier: account.sensex_multiplier ?? null,
    interactiveUserId: account.interactiveUserId ?? '',
    copy_to: account.copy_to ?? 0,
    margins: getMargins(cache, account),
  }));
