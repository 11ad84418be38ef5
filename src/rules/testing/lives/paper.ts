import type { Sandbox } from '../../../../sandbox';
import type { User } from '../../../../sandbox/services/userStore';
import { type BrokersAlias, now } from '../../../model';
import { paperBookOf } from '../days/books';

/** The paper book of a user who has sold an option this morning, as an account of the primary's name. */
export const openPaperBook = (
  { accountService, market }: Sandbox,
  user: User,
  { kind, symbol, units }: { kind: BrokersAlias; symbol: string; units: number },
) => {
  const contract = market.contract(symbol)!;
  const book = paperBookOf(accountService, user);
  const price = String(market.price(contract));
  const paperOrder = {
    ...{
      order_id: 1,
      tradingsymbol: symbol,
      instrument_token: String(contract.ids[kind]),
      exchange: 'NSEFO',
    },
    ...{
      transaction_type: 'SELL',
      quantity: String(units),
      pending_quantity: 0,
      price,
      average_price: price,
    },
    ...{ order_type: 'MARKET', status: 'Execute', order_timestamp: new Date(now()).toISOString() },
    ...{ product: 'NRML', tag: '', validity: 'DAY' },
  };
  accountService.store.save({ id: user.id, paperOrder });
  return {
    clientCode: 'PaperTrade',
    holdings: book.holdings,
    get orders() {
      return book.orders();
    },
  };
};
