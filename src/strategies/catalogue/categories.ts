import type { StrategyCategory, StrategyDefinition } from '../records';
import * as icons from './icons';

export const CATEGORY_TABS: readonly { id: StrategyCategory; label: string }[] = [
  { id: 'Bullish', label: 'Bullish' },
  { id: 'Bearish', label: 'Bearish' },
  { id: 'Neutrals', label: 'Neutral' },
  { id: 'Others', label: 'Others' },
];

const within = (
  category: StrategyCategory,
  strategies: Omit<StrategyDefinition, 'category'>[],
): StrategyDefinition[] => strategies.map((strategy) => ({ ...strategy, category }));

export const STRATEGY_CATEGORIES: Record<StrategyCategory, readonly StrategyDefinition[]> = {
  Bullish: within('Bullish', [
    {
      id: 'buy_call',
      name: 'Buy Call',
      icon: icons.BuyCallIcon,
      description: 'Bullish directional strategy with unlimited upside and capped risk (premium paid).',
    },
    {
      id: 'sell_put',
      name: 'Sell Put',
      icon: icons.SellPutIcon,
      description: 'Moderately bullish strategy capturing premium decay as price stays above strike.',
    },
    {
      id: 'bull_call_spread',
      name: 'Bull Call Spread',
      icon: icons.BullCallSpreadIcon,
      description:
        'Moderately bullish 2-leg debit spread that lowers upfront cost by selling higher OTM call.',
    },
    {
      id: 'bull_put_spread',
      name: 'Bull Put Spread',
      icon: icons.BullPutSpreadIcon,
      description: 'Moderately bullish credit spread that generates income when market stays above strike.',
    },
    {
      id: 'call_ratio_back_spread',
      name: 'Call Ratio Back Spread',
      icon: icons.CallRatioBackSpreadIcon,
      description: 'High-volatility bullish strategy buying 2 OTM calls for every 1 ATM call sold.',
    },
    {
      id: 'long_calendar_with_calls',
      name: 'Long Calendar with Calls',
      icon: icons.LongCalendarWithCallsIcon,
      description: 'Time-decay calendar strategy selling near-month call and buying far-month call.',
    },
    {
      id: 'bull_condor',
      name: 'Bull Condor',
      icon: icons.BullCondorIcon,
      description: '4-leg bullish strategy with limited profit and limited loss over a defined price range.',
    },
    {
      id: 'bull_butterfly',
      name: 'Bull Butterfly',
      icon: icons.BullButterflyIcon,
      description: '3-leg targeted bullish strategy designed for low-cost entry and high reward at target.',
    },
    {
      id: 'range_forward',
      name: 'Range Forward',
      icon: icons.RangeForwardIcon,
      description: 'Zero-cost forward proxy combining long OTM call and short ITM put.',
    },
    {
      id: 'long_synthetic_future',
      name: 'Long Synthetic Future',
      icon: icons.BuyFutureIcon,
      description: 'Synthetic future combining long ATM Call and short ATM Put with 1.0 delta exposure.',
    },
  ]),
  Bearish: within('Bearish', [
    {
      id: 'buy_put',
      name: 'Buy Put',
      icon: icons.BuyPutIcon,
      description: 'Bearish directional strategy with high profit potential on market fall and capped risk.',
    },
    {
      id: 'sell_call',
      name: 'Sell Call',
      icon: icons.SellCallIcon,
      description: 'Moderately bearish strategy capturing premium income as market stays below strike.',
    },
    {
      id: 'bear_call_spread',
      name: 'Bear Call Spread',
      icon: icons.BearCallSpreadIcon,
      description: 'Moderately bearish credit spread that profits from stable or falling markets.',
    },
    {
      id: 'bear_put_spread',
      name: 'Bear Put Spread',
      icon: icons.BearPutSpreadIcon,
      description: 'Moderately bearish debit spread designed to profit from downward moves with capped risk.',
    },
    {
      id: 'put_ratio_back_spread',
      name: 'Put Ratio Back Spread',
      icon: icons.PutRatioBackSpreadIcon,
      description: 'High-volatility bearish strategy buying 2 OTM puts for every 1 ATM put sold.',
    },
    {
      id: 'long_calendar_with_puts',
      name: 'Long Calendar with Puts',
      icon: icons.LongCalendarWithPutsIcon,
      description: 'Bearish calendar spread selling near-month put and buying far-month put.',
    },
    {
      id: 'bear_condor',
      name: 'Bear Condor',
      icon: icons.BearCondorIcon,
      description: '4-leg bearish defined-risk strategy maximizing return when market slides into range.',
    },
    {
      id: 'bear_butterfly',
      name: 'Bear Butterfly',
      icon: icons.BearButterflyIcon,
      description: '3-leg targeted downward play targeting maximum payoff at the short put strikes.',
    },
    {
      id: 'risk_reversal',
      name: 'Risk Reversal',
      icon: icons.RiskReversalIcon,
      description: 'Bearish combination selling OTM Call to fund the purchase of OTM Put.',
    },
    {
      id: 'short_synthetic_future',
      name: 'Short Synthetic Future',
      icon: icons.SellFutureIcon,
      description: 'Synthetic short future combining short ATM Call and long ATM Put with -1.0 delta.',
    },
  ]),
  Neutrals: within('Neutrals', [
    {
      id: 'short_straddle',
      name: 'Short Straddle',
      icon: icons.ShortStraddleIcon,
      description: 'Classic neutral strategy selling ATM Call and Put to harvest double theta decay.',
    },
    {
      id: 'iron_butterfly',
      name: 'Iron Butterfly',
      icon: icons.IronButterflyIcon,
      description: 'Defined-risk delta-neutral play selling ATM straddle with OTM protective wings.',
    },
    {
      id: 'short_strangle',
      name: 'Short Strangle',
      icon: icons.ShortStrangleIcon,
      description: 'Non-directional strategy selling OTM Call and OTM Put for higher probability of profit.',
    },
    {
      id: 'short_iron_condor',
      name: 'Short Iron Condor',
      icon: icons.ShortIronCondorIcon,
      description: '4-leg market-neutral credit strategy with wide profit zone and capped risk.',
    },
    {
      id: 'batman',
      name: 'Batman',
      icon: icons.BatmanIcon,
      description: 'Multi-peak neutral strategy with dual profit humps on both sides of ATM.',
    },
    {
      id: 'double_plateau',
      name: 'Double Plateau',
      icon: icons.DoublePlateauIcon,
      description: 'Advanced 8-leg neutral strategy creating a wide dual-flat profit plateau.',
    },
    {
      id: 'jade_lizard',
      name: 'Jade Lizard',
      icon: icons.JadeLizardIcon,
      description: 'Bullish-neutral play selling OTM put and bear call spread with no upside risk.',
    },
    {
      id: 'reverse_jade_lizard',
      name: 'Reverse Jade Lizard',
      icon: icons.ReverseJadeLizardIcon,
      description: 'Bearish-neutral strategy selling OTM call and bull put spread with no downside risk.',
    },
  ]),
  Others: within('Others', [
    {
      id: 'call_ratio_spread',
      name: 'Call Ratio Spread',
      icon: icons.CallRatioSpreadIcon,
      description: 'Ratio spread buying 1 ATM call and selling 2 OTM calls for a net credit/low debit.',
    },
    {
      id: 'put_ratio_spread',
      name: 'Put Ratio Spread',
      icon: icons.PutRatioSpreadIcon,
      description: 'Ratio spread buying 1 ATM put and selling 2 OTM puts targeting range-bound weakness.',
    },
    {
      id: 'long_straddle',
      name: 'Long Straddle',
      icon: icons.LongStraddleIcon,
      description: 'High-volatility play buying ATM Call and ATM Put for massive explosive breakouts.',
    },
    {
      id: 'long_iron_butterfly',
      name: 'Long Iron Butterfly',
      icon: icons.LongIronButterflyIcon,
      description:
        'Defined-risk breakout strategy profiting when underlying moves aggressively outside wings.',
    },
    {
      id: 'long_strangle',
      name: 'Long Strangle',
      icon: icons.LongStrangleIcon,
      description: 'Low-cost volatility play buying OTM Call and OTM Put anticipating a big price spike.',
    },
    {
      id: 'long_iron_condor',
      name: 'Long Iron Condor',
      icon: icons.LongIronCondorIcon,
      description: 'Defined-risk breakout strategy seeking strong directional moves past outer strikes.',
    },
    {
      id: 'strip',
      name: 'Strip',
      icon: icons.StripIcon,
      description: 'Bearish volatility play buying 2 ATM Puts and 1 ATM Call.',
    },
    {
      id: 'strap',
      name: 'Strap',
      icon: icons.StrapIcon,
      description: 'Bullish volatility play buying 2 ATM Calls and 1 ATM Put.',
    },
  ]),
};
