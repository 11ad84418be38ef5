import { renderToStaticMarkup } from 'react-dom/server';
import { expect, it } from 'vitest';
import { halfIntervalRules } from '../../rules/engines/rolling/rollingBook';
import { initialAutoDeltaRule } from '../autoDelta/deltaForm';
import { initialRollingRule } from '../rolling/rollingRows';
import { type ActiveRecords, sentencesOf } from './sentences';

it('tells of every kind, the last first and the stored lines at the end', () => {
  const entry = { orderSide: 'SELL', quantity: 65, atmAmount: 100, ceStrike: 'None', peStrike: '<b>' };
  const time = { time: '09:20:00 AM', orderSide: 'BUY', qty: '65', ceStrike: '10', peStrike: '20' };
  const [calls, puts] = halfIntervalRules(initialRollingRule, 'NIFTY', 24_000);
  const records = {
    descriptions: [{ desc: 'A stored line' }],
    atmEntries: [
      { ...entry, entryType: 'SPOT', strikeType: '1', atmEntryPrice: '100', hedgeFlag: true },
      { ...entry, entryType: 'ATM', strikeType: '2', atmEntryPrice: '101', ceStrike: '50', peStrike: '60' },
      { ...entry, atmEntryPrice: '' },
    ],
    multilegs: [{ ...entry, atmEntryPrice: '120', straddleStrike: 'ATM', strikeNumber: '2' }],
    rolling: [
      calls,
      { ...puts, triggerCount: 2 },
      { ...calls, instrumentName: 'SENSEX', selectedRollingOption: '3' },
    ],
    autoDelta: {
      ...initialAutoDeltaRule,
      ...{ checkMethod: '3', fromDelta: '30', toDelta: '0', fromDeltaPE: '20', toDeltaPE: '-5' },
      ...{ upperBound: 130, lowerBound: 80, currentCount: 3 },
    },
    mtmSl: { value: '-500', qty: '0.67 A' },
    mtmTarget: { value: '900' },
    atmSl: { value: '220', qty: 'IE 0.5' },
    atmTarget: { value: '90', qty: 'X' },
    timeEntries: [
      { ...time, strikeType: '2' },
      { ...time, isApplied: true },
    ],
    mtmMultipliers: [
      {
        reachType: 'MTM',
        targetMtm: '',
        reachValue: 150_000,
        secondaryBrokerId: '9',
        actionType: 'EXIT_ALL',
      },
      {
        ...{ reachType: 'PERCENT', reachPercentage: '-1', direction: 'BELOW', secondaryBrokerId: '2' },
        ...{ secondaryMultiplier: '2', customNifty: false, customSensex: true, sensexMultiplier: 0 },
      },
    ],
    accounts: [{ id: 2, marketUserId: 'M2' }],
    underlying: 'NIFTY',
  } as unknown as ActiveRecords;

  expect(
    sentencesOf(records).map((sentence) => renderToStaticMarkup(sentence).replaceAll('&#x27;', "'")),
  ).toEqual([
    'If Primary MTM reaches <strong>-1%</strong> (below), set M2 multiplier to 2 / S: 0',
    'If Primary MTM reaches <strong>+1,50,000</strong>, exit all positions and disable Account #9',
    'At 09:20:00 AM BUY order with quantity of 65 will be placed for, premium less then 10 CE and premium less then 20 PE',
    "If goes below 90, all position's Exit (1) qty will get execute.",
    "If ATM reaches 220, all position's Exit NIFTY (1/2) qty will get execute.",
    'If MTM reaches 900, all positions will get execute.',
    "If MTM goes below -500, all position's Add 2/3 qty will get execute.",
    'Auto adjustment triggers if the Synthetic price crosses above <strong>130</strong> or below <strong>80</strong>. CE → 0 delta, PE → -5 delta.<br/><strong>Shifts:</strong> 3/20',
    'Your S 1/2 NIFTY positions: if the Spot price goes above 24025 CE position moved close and goes below 23975 PE position will move away <strong>Shifts:</strong> 2',
    'Your CE SENSEX positions is moved up if the Spot price goes above 24025 and down if the Spot price goes below 23950',
    'When the ATM reaches 120, SELL order will be placed for ATM with 2 strike and a quantity of 65',
    'When the ATM Price reaches than 101, SELL order will be placed for premium less then CE 50 and PE 60 with a quantity of 65',
    'When the Spot Price goes below 100, SELL order will be placed for PE &lt;b&gt; with a quantity of 65 with a hedge',
    'A stored line',
  ]);
});
