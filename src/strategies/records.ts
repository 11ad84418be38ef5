import type { ReactElement, SVGProps } from 'react';
import type { InstrumentId, TradingSymbol } from '../model';

export interface PayoffPoint {
  price: number;
  profit: number;
}

export interface PayoffResult {
  payoffs: PayoffPoint[];
  maxProfit: number;
  maxLoss: number;
  breakevenPoints: PayoffPoint[];
  hasUnlimitedLoss: boolean;
  hasUnlimitedProfit: boolean;
  priceRange: number[];
}

export type StrategyCategory = 'Bullish' | 'Bearish' | 'Neutrals' | 'Others';

export interface StrategyDefinition {
  id: string;
  name: string;
  category: StrategyCategory;
  icon: (attributes?: SVGProps<SVGSVGElement>) => ReactElement;
  description: string;
}

/** One leg of a strategy's template, placed around the ATM strike. */
export interface StrategyTemplateLeg {
  action: 'B' | 'S';
  type: 'C' | 'P';
  lots: 1 | 2;
  strikeOffset: string;
}

/** The selected contract, as the legs of an order need it. */
export interface LegContract {
  underlying: string;
  expiry: string;
  /** All expiries of the underlying, earliest first. */
  expiries: readonly string[];
  /** The strikes of the selected expiry, ascending. Every leg is offered these, whatever its own expiry. */
  strikes: readonly number[];
  strikesOf: (expiry: string) => readonly number[];
  /** The option's id in the price feed; empty when the feed does not list it. */
  idOf: (symbol: TradingSymbol) => InstrumentId;
}

/** The two screens on which legs are put together. */
export type LegScreen = 'custom' | 'prebuilt';
