import { shiftedSymbol } from '../../execution';
import type { CustomBuyInput, CustomSellInput } from '../../execution/page';
import {
  atStrike,
  type BrokerAccount,
  InstrumentIntervals,
  now,
  primaryBrokerKey,
  readOrderTag,
  readSymbol,
} from '../../model';
import { streamFormats } from '../streams/formats';
import type { OrderDesk } from './changes';
import type { Fill } from './format';

/** The order that a fill asks for by its tag. */
type FollowUp = { sell: CustomSellInput } | { buy: CustomBuyInput };

/** The tag names the primary's strike; a family account may hold another in its place. */
const ownOption = (account: BrokerAccount, tradingSymbol: string): string =>
  account.role === 'primary' ? tradingSymbol : shiftedSymbol(account, tradingSymbol);

/** Whether an account sells again after a price rule's exit: only if the primary does, because exits follow it. */
export const sellsAgain = ({ cache, format }: OrderDesk): boolean => {
  const primary = cache.getQueryData(primaryBrokerKey);
  const isFollowing = !primary || streamFormats[primary.brokerName]?.duties.followsUp;
  return Boolean(format.duties.followsUp && isFollowing);
};

export const decideFollowUp = (fill: Fill, account: BrokerAccount): FollowUp | undefined => {
  const { priceRule, shift } = readOrderTag(fill.tag);
  const { underlying, type, strike } = readSymbol(fill.tradingSymbol);
  const [, code] = fill.tag.split(' ');

  if (priceRule) {
    const logContext = {
      strikePrice: priceRule.strike,
      message: `User Action ${code} Rule Triggered`,
      executedAt: now(),
      ruleDesc: 'order placed from trade socket',
    };
    const tradingSymbol = ownOption(account, atStrike(fill.tradingSymbol, priceRule.strike));
    const order = { tradingSymbol, orderQuantity: fill.quantity, isHedge: false, logContext };
    return { sell: { ...order, isSingleOrder: true, isForeseen: true, interactiveBroker: account } };
  }
  if (shift === undefined) return undefined;

  // A stop loss has closed the position; the same position begins again some strikes away.
  const outwards = type === 'CE' ? shift : -shift;
  const points = outwards * (InstrumentIntervals[underlying] ?? 0);
  const tradingSymbol = atStrike(fill.tradingSymbol, strike + points);
  const logContext = { reason: code, qty: fill.quantity };
  return fill.side === 'BUY'
    ? { sell: { tradingSymbol, orderQuantity: fill.quantity, isHedge: false, logContext } }
    : { buy: { tradingSymbol, exitQty: fill.quantity, logContext } };
};
