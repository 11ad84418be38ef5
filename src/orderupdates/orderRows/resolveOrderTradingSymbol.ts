import {
  BrokersAlias,
  formatDate,
  formatKotakToXts,
  formatTradingSymbol,
  type TradingSymbol,
} from '../../model';
import { getInstrumentData, instrumentsOf } from '../../model/page';
import type { NormalizedOrder } from '../records';

/** The option's name in the broker's own instrument list. */
const listedSymbol = async ({ Broker, instrument_token }: NormalizedOrder) => {
  const list = instrumentsOf(await getInstrumentData(), Broker);
  const option = list.byId(instrument_token);
  return option === undefined ? undefined : list.symbolOf(option);
};

/**
 * The program's own name of the option that an order trades. Fails when the broker does not list the option;
 * empty when its name cannot be read.
 */
export const resolveOrderTradingSymbol = async (order: NormalizedOrder): Promise<TradingSymbol> => {
  const symbol = String(order.symbol ?? '');
  const notListed = () => new Error(`${order.Broker} does not list ${symbol}.`);
  switch (order.Broker) {
    case BrokersAlias.Zerodha:
    case BrokersAlias.ANGLEONE:
    case BrokersAlias.MULTITRADE: {
      const listed = await listedSymbol(order);
      if (!listed) throw notListed();
      return listed;
    }
    case BrokersAlias.KOTAK: {
      const option = (await getInstrumentData()).kotakInstruments.byBrokerSymbol(symbol);
      if (!option) throw notListed();
      return formatKotakToXts(option.pScripRefKey);
    }
    case BrokersAlias.UPSTOX:
      // The symbol of a month's last expiry names no day: only the list tells it.
      return (await listedSymbol(order)) || formatTradingSymbol(symbol);
    case BrokersAlias.KAMBALA:
      return (await listedSymbol(order)) || symbol;
    case BrokersAlias.GREEK: {
      const [underlying, expiry = '', ...option] = symbol.split(' ');
      return [underlying, formatDate(expiry), ...option].join(' ');
    }
    case BrokersAlias.XTS:
    case BrokersAlias.PAPERTRADE:
      return symbol;
  }
};
