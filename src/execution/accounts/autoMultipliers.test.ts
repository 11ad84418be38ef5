import { expect, it } from 'vitest';
import { getAutoMultipliers } from './autoMultipliers';

const contract = (LotSize: number, FreezeQty: number) => [
  { expiry: '2026-08-11T14:30:00', LotSize, FreezeQty },
];
const contracts = { NIFTY: contract(65, 1755), SENSEX: contract(20, 1000) };

it.each([
  ['lower', 1_000_000, 500_000, 13, 0.4815, 0.5],
  ['upper', 1_000_000, '500000', 14, 0.5185, 0.5],
  // 14 % of 1000 are exactly seven lots of SENSEX.
  ['upper', 100_000, 14_000, 4, 0.1481, 0.14],
  ['lower', 0, 500_000, 0, 0, 0],
  ['lower', 1_000_000, 'unknown', 0, 0, 0],
] as const)('%s: %s against %s', (mode, primary, secondary, niftyLots, nifty, sensex) => {
  const multipliers = getAutoMultipliers(primary, secondary, contracts, mode);
  expect(multipliers).toMatchObject({ niftyMultiplier: nifty, sensexMultiplier: sensex, multiplier: sensex });
  expect(multipliers.niftyDetails.lots).toBe(niftyLots);
});

it('does without a contract table', () => {
  const { niftyDetails, sensexDetails } = getAutoMultipliers(1, 1, {});
  expect([niftyDetails.lotSize, sensexDetails.lotSize]).toEqual([65, 20]);
  const unlisted = getAutoMultipliers(1, 1, { FINNIFTY: contract(65, 1800) });
  expect([unlisted.niftyDetails.lotSize, unlisted.sensexDetails.lotSize]).toEqual([25, 10]);
});
