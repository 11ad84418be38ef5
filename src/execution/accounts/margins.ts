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

const KAMBALA_CASH = 'cash payin payout daycash unclearedcash brkcollamt collateral aux_brkcollamt';

type Fields = [place: string, total: string, available: string, utilized: string];

/**
 * Where an account's margins stand in its cached funds, by its broker's own names. Several names are added up, and one
 * with a minus before it is taken off.
 */
const fields: Record<LiveBrokerKind, Fields> = {
  [BrokersAlias.XTS]: ['RMSSubLimits', 'cashAvailable', 'netMarginAvailable', 'marginUtilized'],
  [BrokersAlias.UPSTOX]: [
    'data.data.equity',
    'available_margin used_margin',
    'available_margin',
    'used_margin',
  ],
  [BrokersAlias.ANGLEONE]: ['data.data', 'availablecash utiliseddebits', 'availablecash', 'utiliseddebits'],
  [BrokersAlias.Zerodha]: ['data.data.equity', 'available.cash', 'available.live_balance', 'utilised.debits'],
  [BrokersAlias.MULTITRADE]: ['data.data.DEPOSIT', 'available.cash', 'net', 'utilized.debits'],
  [BrokersAlias.GREEK]: ['data.response.data', 'availFund', 'availFund -utilizedFund', 'utilizedFund'],
  [BrokersAlias.KAMBALA]: ['data', KAMBALA_CASH, `${KAMBALA_CASH} -marginused`, 'marginused'],
  [BrokersAlias.KOTAK]: ['data', 'Net MarginUsed', 'Net', 'MarginUsed'],
};

const valueAt = (record: unknown, place: string): unknown =>
  place.split('.').reduce((inner, name) => (inner as Record<string, unknown> | null)?.[name], record);

const rupees = (record: unknown, names: string): number =>
  names.split(' ').reduce((sum, name) => {
    const value = Number(valueAt(record, name.replace('-', ''))) || 0;
    return name.startsWith('-') ? sum - value : sum + value;
  }, 0);

/** An account's margins from its cached funds; zero where nothing is known. */
export const getMargins = (
  cache: QueryClient,
  { id, brokerName }: Pick<BrokerAccount, 'id' | 'brokerName'>,
): BrokerMargins => {
  if (brokerName === BrokersAlias.PAPERTRADE) {
    return { total: '9999999999', available: '9999999999', utilized: '0' };
  }
  if (!fields[brokerName]) return { total: '0', available: '0', utilized: '0' };
  const [place, total, available, utilized] = fields[brokerName];
  const reply = valueAt(cache.getQueryData(balanceKey(id)), place);
  // Kambala's reply may have another `data` inside.
  const sum = (names: string) => rupees(valueAt(reply, 'data') ?? reply, names).toFixed(1);
  return { total: sum(total), available: sum(available), utilized: sum(utilized) };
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
