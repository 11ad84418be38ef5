import { useMemo } from 'react';
import { useXtsOrderBook } from '../../execution/page';
import { BrokersAlias } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { rowsOf, useXtsTradeBook } from '../../orderupdates/page';
import type { NormalizedTrade } from '../records';
import { BookGrid } from './BookGrid';
import { tradeBookColumns } from './tradeColumns';
import { transformTradeBookData } from './tradeFields';

const nameOf = ({ id, AppOrderID }: NormalizedTrade) => `${id} ${AppOrderID}`;

/** The trades of the account whose positions are shown. On paper these are its orders, because each fills whole. */
export const TradeBook = () => {
  const { positionBroker } = useInstrumentStoreContext();
  const { brokerName } = positionBroker;
  const trades = useXtsTradeBook(positionBroker).data;
  const orders = useXtsOrderBook(positionBroker).data;
  const book = brokerName === BrokersAlias.PAPERTRADE ? orders : trades;
  const rows = useMemo(
    () => transformTradeBookData(rowsOf(book?.data, brokerName), brokerName),
    [book, brokerName],
  );
  return <BookGrid accountId={positionBroker.id} rows={rows} columns={tradeBookColumns} nameOf={nameOf} />;
};
