import type { OrderRequest } from '../../src/gateway';
import type { BrokersAlias } from '../../src/model';
import type { Contract } from '../index';

/** The program's order to buy one lot at the market, in the words of the given broker. */
export const orderRequest = (
  contract: Contract,
  broker: BrokersAlias,
  changes?: Partial<OrderRequest>,
): OrderRequest => ({
  exchangeSegment: `${contract.underlying.exchange}FO`,
  exchangeInstrumentID: contract.ids[broker],
  tradingSymbol: contract.symbols[broker],
  orderSide: 'BUY',
  orderQuantity: contract.underlying.lotSize,
  lotSize: contract.underlying.lotSize,
  orderType: 'MARKET',
  limitPrice: 0,
  stopPrice: 0,
  productType: 'NRML',
  timeInForce: 'DAY',
  disclosedQuantity: 0,
  clientID: '*****',
  orderUniqueIdentifier: 'PV',
  ...changes,
});
