import type { ReactElement, SVGProps } from 'react';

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
