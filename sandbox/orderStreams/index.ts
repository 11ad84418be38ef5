import type { LiveBrokerKind } from '../../src/model';
import type { TradingAccount } from '../exchange/tradingAccount';
import { openAngelOneOrders } from './angelOne';
import { openGreekOrders } from './greek';
import { openKambalaSocket } from './kambala';
import { openKotakOrders } from './kotak';
import { openMultiTradeOrders } from './multiTrade';
import type { OrderGround, OrderLines } from './orderLines';
import { openUpstoxOrders } from './upstox';
import { XtsOrderStream } from './xts';
import { openZerodhaTicker } from './zerodha';

type Hands = Pick<OrderLines, 'isHeard' | 'drop' | 'lose' | 'replay'>;

/** Everything that reports orders and trades. The functions of `Hands` take a client of any broker. */
export interface OrderStreams extends Hands {
  xts: XtsOrderStream;
}

export const openOrderStreams = (ground: OrderGround): OrderStreams => {
  const xts = new XtsOrderStream(ground);
  const brokers: Record<LiveBrokerKind, Hands> = {
    xts,
    Zerodha: openZerodhaTicker(ground),
    multitrade: openMultiTradeOrders(ground),
    Upstox: openUpstoxOrders(ground),
    Kotak: openKotakOrders(ground),
    AngleOne: openAngelOneOrders(ground),
    Greek: openGreekOrders(ground),
    Kambala: openKambalaSocket(ground),
  };
  const linesOf = ({ broker }: TradingAccount): Hands => brokers[broker as LiveBrokerKind];
  return {
    xts,
    isHeard: (client) => linesOf(client).isHeard(client),
    drop: (client) => linesOf(client).drop(client),
    lose: (client) => linesOf(client).lose(client),
    replay: (client) => linesOf(client).replay(client),
  };
};
