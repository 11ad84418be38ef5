import type { Contract, TradingAccount } from '../../../../sandbox';

/** What an account has done in one option: units and rupees of each side, with what it has carried in. */
export interface TradedOption {
  contract: Contract;
  bought: number;
  paid: number;
  sold: number;
  taken: number;
}

/** The accounts at which the trader has chosen to see only the day's trades. */
const dayWise = new WeakSet<TradingAccount>();
export const hideCarried = (client: TradingAccount): void => void dayWise.add(client);
export const hidesCarried = (client: TradingAccount): boolean => dayWise.has(client);

/** By the broker's books alone. */
export const tradedOptions = (client: TradingAccount): TradedOption[] => {
  const options = new Map<Contract, TradedOption>();
  const add = (contract: Contract, units: number, price: number) => {
    const option = options.get(contract) ?? { contract, bought: 0, paid: 0, sold: 0, taken: 0 };
    options.set(contract, option);
    option.bought += Math.max(units, 0);
    option.paid += Math.max(units, 0) * price;
    option.sold += Math.max(-units, 0);
    option.taken += Math.max(-units, 0) * price;
  };
  for (const { contract, carriedQuantity, carriedPrice } of client.positions.values())
    if (carriedQuantity) add(contract, dayWise.has(client) ? 0 : carriedQuantity, carriedPrice);
  for (const { order, quantity, price } of client.tradesToday)
    add(order.contract, order.side === 'BUY' ? quantity : -quantity, price);
  return [...options.values()];
};

export const netOf = ({ bought, sold }: TradedOption): number => bought - sold;

/** Cash in less cash out, and what is held at its last price. */
export const gainOf = (client: TradingAccount) => (option: TradedOption) =>
  option.taken - option.paid + netOf(option) * client.market.price(option.contract);

export const sum = <Item>(items: readonly Item[], figureOf: (item: Item) => number): number =>
  items.reduce((total, item) => total + figureOf(item), 0);

export const trueMtm = (client: TradingAccount): number => sum(tradedOptions(client), gainOf(client));
