import { drawPayoff } from './drawPayoff';

export const BuyCallIcon = drawPayoff('buyCall', '10,50 40,50 70,14');
export const SellPutIcon = drawPayoff('sellPut', '10,50 40,20 70,20');
export const BullCallSpreadIcon = drawPayoff('bullCallSpread', '10,50 28,50 50,20 70,20');
export const BullPutSpreadIcon = drawPayoff('bullPutSpread', '10,60 26,60 47,30 70,30');
export const CallRatioBackSpreadIcon = drawPayoff('callRatioBackSpread', '10,48 28,48 38,56 70,14');
export const LongCalendarWithCallsIcon = drawPayoff(
  'longCalendarWithCalls',
  '10,55 Q32,55 40,40 48,20 55,40 Q60,53 70,58',
);
export const BullCondorIcon = drawPayoff('bullCondor', '10,50 30,50 42,22 52,22 62,50 70,50');
export const BullButterflyIcon = drawPayoff('bullButterfly', '10,49 38,49 50,18 62,49 70,49');
export const RangeForwardIcon = drawPayoff('rangeForward', '10,62 30,40 50,40 70,18');
export const BuyFutureIcon = drawPayoff('buyFuture', '10,66 70,14');
export const BuyPutIcon = drawPayoff('buyPut', '10,14 40,50 70,50');
export const SellCallIcon = drawPayoff('sellCall', '10,28 40,28 70,66');
export const BearCallSpreadIcon = drawPayoff('bearCallSpread', '10,30 33,30 54,60 70,60');
export const BearPutSpreadIcon = drawPayoff('bearPutSpread', '10,20 26,20 47,50 70,50');
export const PutRatioBackSpreadIcon = drawPayoff('putRatioBackSpread', '10,14 43,56 53,48 70,48');
export const LongCalendarWithPutsIcon = drawPayoff(
  'longCalendarWithPuts',
  '10,58 Q20,53 25,40 32,20 40,40 Q48,55 70,55',
);
export const BearCondorIcon = drawPayoff('bearCondor', '10,50 18,50 28,22 40,22 50,50 70,50');
export const BearButterflyIcon = drawPayoff('bearButterfly', '10,49 18,49 30,18 42,49 70,49');
export const RiskReversalIcon = drawPayoff('riskReversal', '10,18 30,40 50,40 70,62', 'loss');
export const SellFutureIcon = drawPayoff('sellFuture', '10,14 70,66');
export const ShortStraddleIcon = drawPayoff('shortStraddle', '10,62 40,18 70,62');
export const IronButterflyIcon = drawPayoff('ironButterfly', '10,52 24,52 40,12 56,52 70,52');
export const ShortStrangleIcon = drawPayoff('shortStrangle', '10,64 26,24 54,24 70,64');
export const ShortIronCondorIcon = drawPayoff('shortIronCondor', '10,54 20,54 31,24 49,24 60,54 70,54');
export const BatmanIcon = drawPayoff('batman', '10,62 25,20 33,40 47,40 55,20 70,62', 'loss');
export const DoublePlateauIcon = drawPayoff(
  'doublePlateau',
  '10,50 15,50 21,24 30,24 36,50 44,50 50,24 59,24 65,50 70,50',
);
export const JadeLizardIcon = drawPayoff('jadeLizard', '10,66 32,22 48,22 56,31 70,31');
export const ReverseJadeLizardIcon = drawPayoff('reverseJadeLizard', '10,31 24,31 32,22 48,22 70,66');
export const CallRatioSpreadIcon = drawPayoff('callRatioSpread', '10,34 25,34 37,18 70,64');
export const PutRatioSpreadIcon = drawPayoff('putRatioSpread', '10,64 43,18 55,34 70,34');
export const LongStraddleIcon = drawPayoff('longStraddle', '10,18 40,62 70,18');
export const LongIronButterflyIcon = drawPayoff('longIronButterfly', '10,28 24,28 40,68 56,28 70,28');
export const LongStrangleIcon = drawPayoff('longStrangle', '10,16 26,56 54,56 70,16');
export const LongIronCondorIcon = drawPayoff('longIronCondor', '10,26 20,26 31,56 49,56 60,26 70,26');
export const StripIcon = drawPayoff('strip', '10,10 40,56 70,33');
export const StrapIcon = drawPayoff('strap', '10,25 47,55 70,18');
