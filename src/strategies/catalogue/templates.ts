import type { StrategyTemplateLeg } from '../records';

const leg =
  (action: StrategyTemplateLeg['action']) =>
  (type: StrategyTemplateLeg['type'], strikeOffset: string, lots: 1 | 2 = 1): StrategyTemplateLeg => ({
    action,
    type,
    lots,
    strikeOffset,
  });
const buy = leg('B');
const sell = leg('S');

/** "OTM" is above the ATM strike and "ITM" below it, for puts too. A calendar's first leg is the near one. */
export const STRATEGY_TEMPLATES: Record<string, readonly StrategyTemplateLeg[]> = {
  buy_call: [buy('C', 'ATM')],
  sell_put: [sell('P', 'ATM')],
  bull_call_spread: [buy('C', 'ATM'), sell('C', 'OTM4')],
  bull_put_spread: [sell('P', 'ATM'), buy('P', 'ITM4')],
  call_ratio_back_spread: [sell('C', 'ATM'), buy('C', 'OTM4', 2)],
  long_calendar_with_calls: [sell('C', 'OTM4'), buy('C', 'OTM4')],
  bull_condor: [buy('C', 'OTM5'), sell('C', 'OTM10'), sell('C', 'OTM15'), buy('C', 'OTM20')],
  bull_butterfly: [buy('C', 'OTM5'), sell('C', 'OTM10', 2), buy('C', 'OTM15')],
  range_forward: [buy('C', 'OTM5'), sell('P', 'ITM5')],
  long_synthetic_future: [buy('C', 'ATM'), sell('P', 'ATM')],
  buy_put: [buy('P', 'ATM')],
  sell_call: [sell('C', 'ATM')],
  bear_call_spread: [sell('C', 'ATM'), buy('C', 'OTM4')],
  bear_put_spread: [buy('P', 'ATM'), sell('P', 'ITM4')],
  put_ratio_back_spread: [sell('P', 'ATM'), buy('P', 'ITM4', 2)],
  long_calendar_with_puts: [sell('P', 'ITM5'), buy('P', 'ITM5')],
  bear_condor: [buy('P', 'ITM5'), sell('P', 'ITM10'), sell('P', 'ITM15'), buy('P', 'ITM20')],
  bear_butterfly: [buy('P', 'ITM5'), sell('P', 'ITM10', 2), buy('P', 'ITM15')],
  risk_reversal: [sell('C', 'OTM5'), buy('P', 'ITM5')],
  short_synthetic_future: [sell('C', 'ATM'), buy('P', 'ATM')],
  short_straddle: [sell('P', 'ATM'), sell('C', 'ATM')],
  iron_butterfly: [buy('P', 'ITM4'), sell('P', 'ATM'), sell('C', 'ATM'), buy('C', 'OTM4')],
  short_strangle: [sell('P', 'ITM4'), sell('C', 'OTM4')],
  short_iron_condor: [buy('P', 'ITM8'), sell('P', 'ITM4'), sell('C', 'OTM4'), buy('C', 'OTM8')],
  batman: [buy('C', 'OTM4'), sell('C', 'OTM5', 2), buy('P', 'ITM4'), sell('P', 'ITM5', 2)],
  double_plateau: [
    buy('C', 'OTM4'),
    sell('C', 'OTM9'),
    sell('C', 'OTM14'),
    buy('C', 'OTM19'),
    buy('P', 'ITM5'),
    sell('P', 'ITM10'),
    sell('P', 'ITM15'),
    buy('P', 'ITM20'),
  ],
  jade_lizard: [sell('P', 'ITM6'), sell('C', 'OTM8'), buy('C', 'OTM12')],
  reverse_jade_lizard: [sell('C', 'OTM4'), sell('P', 'ITM10'), buy('P', 'ITM13')],
  call_ratio_spread: [buy('C', 'ATM'), sell('C', 'OTM5', 2)],
  put_ratio_spread: [buy('P', 'ATM'), sell('P', 'ITM4', 2)],
  long_straddle: [buy('P', 'ATM'), buy('C', 'ATM')],
  long_iron_butterfly: [buy('P', 'ATM'), sell('P', 'ITM4'), sell('C', 'OTM4'), buy('C', 'ATM')],
  long_strangle: [buy('P', 'ITM4'), buy('C', 'OTM4')],
  long_iron_condor: [buy('P', 'ITM4'), sell('P', 'ITM8'), sell('C', 'OTM8'), buy('C', 'OTM4')],
  strip: [buy('P', 'ATM', 2), buy('C', 'ATM')],
  strap: [buy('C', 'ATM', 2), buy('P', 'ATM')],
};

/** Strike intervals above (positive) or below (negative) the ATM strike. */
export const parseStrikeOffset = (offset: number | string): number => {
  if (typeof offset === 'number') return offset;
  const text = offset.trim().toUpperCase();
  const direction = { OTM: 1, ITM: -1 }[text.slice(0, 3)] ?? 0;
  return direction * Number.parseInt(text.slice(3), 10) || 0;
};
