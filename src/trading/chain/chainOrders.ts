import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import type { OrderExecutor } from '../../execution';
import {
  createHedges,
  createOrderPromises,
  type OrderLatencyStore,
  runExecutors,
} from '../../execution/page';
import { onlyCloses } from '../../execution/underway';
import type { LogContext } from '../../gateway';
import {
  hedgeStrikeOf,
  type InstrumentId,
  type OptionType,
  optionSymbol,
  type Side,
  setting,
  type TradingSymbol,
  userSettingsKey,
} from '../../model';
import { getExchangeId, type InstrumentStore, type OrderStore } from '../../model/page';

/** What the two-leg orders take from the page, as it is when the button is pressed. */
export type ChainPage = { cache: QueryClient } & Pick<OrderLatencyStore, 'setTimestamp'> &
  Pick<OrderStore, 'orderQuantity' | 'hedgeFlag' | 'hedgeDistance'> &
  Pick<
    InstrumentStore,
    'positionBroker' | 'thirdPartyBroker' | 'strikePriceMapper' | 'instrumentName' | 'instrumentExpiry'
  >;

/** The options that one press trades. */
interface TwoLegs {
  ceStrike: number;
  peStrike: number;
  logContext: LogContext;
}

interface ChainOrderLeg {
  orderSide: Side;
  tradingSymbol: TradingSymbol;
  /** 0 when unknown: then every account finds the option by its symbol. */
  instrumentID: InstrumentId;
}

const symbolOf = ({ instrumentName, instrumentExpiry }: ChainPage, type: OptionType, strike: number) =>
  optionSymbol({ underlying: instrumentName, expiry: instrumentExpiry }, type, strike);

const buyLeg = async (page: ChainPage, type: OptionType, strike: number): Promise<ChainOrderLeg> => {
  const tradingSymbol = symbolOf(page, type, strike);
  const instrumentID = (await getExchangeId(tradingSymbol, page.thirdPartyBroker)) ?? 0;
  return { orderSide: 'BUY', tradingSymbol, instrumentID };
};

const sellLeg = (page: ChainPage, type: OptionType, strike: number): ChainOrderLeg => ({
  orderSide: 'SELL',
  tradingSymbol: symbolOf(page, type, strike),
  instrumentID: page.strikePriceMapper.get(`${strike}${type}`) ?? 0,
});

const ticketOf = (leg: ChainOrderLeg, page: ChainPage, logContext: LogContext) => {
  const settings = page.cache.getQueryData(userSettingsKey);
  const multiplier = setting(settings, leg.orderSide === 'BUY' ? 'buy_multiplier' : 'sell_multiplier');
  return {
    ...leg,
    queryClient: page.cache,
    positionBroker: page.positionBroker,
    instrumentBroker: page.thirdPartyBroker,
    orderQuantity: Math.abs(page.orderQuantity * multiplier),
    logContext,
    returnExecutors: true as const,
  };
};

const exitIfItCloses = (ticket: ReturnType<typeof ticketOf>) => {
  const { queryClient: cache, orderSide: side, tradingSymbol, orderQuantity: units } = ticket;
  return { ...ticket, isExit: onlyCloses(cache, { side, tradingSymbol, units }) };
};

/** Shows a notice when a press fails before it has made any orders. The orders report their own failures. */
const orNotice = async (side: Side, legs: TwoLegs, page: ChainPage, place: () => Promise<void>) => {
  try {
    await place();
  } catch (failure) {
    console.error(`Error placing ${side} orders:`, failure);
    const reason = failure instanceof Error ? failure.message : String(failure);
    const options = `${page.instrumentName} CE ${legs.ceStrike} and PE ${legs.peStrike}`;
    enqueueSnackbar(`${side} Order Failed for ${options}, message : ${reason}`, { variant: 'error' });
  }
  return 'successful' as const;
};

/** The hedges: a call and a put further from the money, which limit what the sold options can lose. */
const wings = ({ ceStrike, peStrike }: TwoLegs, page: ChainPage): Promise<[ChainOrderLeg, ChainOrderLeg]> => {
  const settings = page.cache.getQueryData(userSettingsKey);
  const hedging = { settings, underlying: page.instrumentName, distance: page.hedgeDistance };
  return Promise.all([
    buyLeg(page, 'CE', hedgeStrikeOf(hedging, 'CE', ceStrike)),
    buyLeg(page, 'PE', hedgeStrikeOf(hedging, 'PE', peStrike)),
  ]);
};

/** Sells a call and a put on every copying account, each with its hedge where hedging is on. */
export const sellOrder = (legs: TwoLegs, page: ChainPage): Promise<'successful'> =>
  orNotice('SELL', legs, page, async () => {
    const [callWing, putWing] = page.hedgeFlag ? await wings(legs, page) : [];
    const ticket = (leg: ChainOrderLeg) => ticketOf(leg, page, legs.logContext);
    const put = ticket(sellLeg(page, 'PE', legs.peStrike));
    const call = ticket(sellLeg(page, 'CE', legs.ceStrike));
    const hedge = (sale: OrderExecutor[], wing: ChainOrderLeg | undefined) =>
      wing ? createHedges(ticket(wing), sale, call.orderQuantity) : [];
    const sell = (sale: typeof put) => createOrderPromises(page.hedgeFlag ? sale : exitIfItCloses(sale));
    const puts = sell(put);
    const calls = sell(call);
    await runExecutors({
      cache: page.cache,
      setTimestamp: page.setTimestamp,
      buys: [...hedge(calls, callWing), ...hedge(puts, putWing)],
      // The put goes first, so that it is paired with the call's hedge, and the call with the put's.
      sells: [...puts, ...calls],
      sellFirst: setting(page.cache.getQueryData(userSettingsKey), 'isSellFirst'),
    });
  });

/** Buys a call and a put on every copying account. */
export const buyOrder = (legs: TwoLegs, page: ChainPage): Promise<'successful'> =>
  orNotice('BUY', legs, page, async () => {
    const bought = await Promise.all([buyLeg(page, 'PE', legs.peStrike), buyLeg(page, 'CE', legs.ceStrike)]);
    await runExecutors({
      cache: page.cache,
      setTimestamp: page.setTimestamp,
      buys: bought.flatMap((leg) =>
        createOrderPromises(exitIfItCloses(ticketOf(leg, page, legs.logContext))),
      ),
    });
  });
