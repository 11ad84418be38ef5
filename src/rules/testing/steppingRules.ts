import type { OrderLeg } from '../../execution';
import type { StepMarket } from '../engines/steps/stepMarket';
import type { PairRule, PremiumRule, PremiumRuleLeg } from '../records';
import { marked } from '../ruleMark';

/** "SELL 65 NIFTY 11AUG2026 CE 24500" */
export const described = (orders: readonly OrderLeg[]): string[] =>
  orders.map(({ action, netQuantity, tradingSymbol }) => `${action} ${netQuantity} ${tradingSymbol}`);

/** A NIFTY straddle of 300, and a trader who rounds down. */
export const stepMarket = (sensexStraddle = 800): StepMarket => ({
  atmValues: {
    NIFTY: { atmValue: 300, atmPrice: 24_500, expiryDate: '11AUG2026' },
    SENSEX: { atmValue: sensexStraddle, atmPrice: 80_000, expiryDate: '13AUG2026' },
  },
  lotOf: (underlying) => (underlying === 'NIFTY' ? 65 : 20),
  toWholeLots: (quantity, lot) => Math.max(Math.floor(Math.abs(quantity) / lot), 1) * lot,
});

/** A pair rule whose difference is the SENSEX straddle less 100. */
export const pairRuleOf = (fields: Partial<PairRule> = {}): PairRule =>
  marked({
    id: '1',
    predictedSymbol: 'NIFTY' as const,
    predictedAtm: '250',
    multiplier: 2,
    entryPrice: '750',
    avgQty: 'A 50',
    bookProfit: true,
    positions: [
      { id: 'a', symbol: 'SENSEX', orderSide: 'SELL', strike: 'ATM', quantity: 80, derivativeType: 'CE' },
      { id: 'b', symbol: 'NIFTY', orderSide: 'BUY', strike: 'OTM+2', quantity: 130, derivativeType: 'PE' },
    ] satisfies PairRule['positions'],
    activePositions: [],
    averagePositions: [],
    ...fields,
  });

export const premiumLegOf = (fields: Partial<PremiumRuleLeg> = {}): PremiumRuleLeg => ({
  strikeType: '1',
  strike: 0,
  tradingSymbol: 'NIFTY 11AUG2026 CE 24500',
  instrumentId: 24_500,
  orderSide: 'SELL',
  qty: 130,
  ...fields,
});

export const premiumRuleOf = (fields: Partial<PremiumRule> = {}): PremiumRule =>
  marked({
    formData: [premiumLegOf()],
    entryPrice: 100,
    stopLoss: 150,
    average: 10,
    multiplier: 65,
    currentPremium: 90,
    target: 70,
    bookProfit: true,
    ...fields,
  });
