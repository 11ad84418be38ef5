import { atmValuesKey } from '../../marketdata';
import { InstrumentIDs, navInsDataKey } from '../../model';
import { initialPriceRule } from '../../model/page';
import { changeAtmLevel, reachedAtmLevel, readAtmLevel } from '../engines/atmLimits/atmLevels';
import { AutoDeltaEngine, type DeltaPage } from '../engines/autoDelta/deltaEngine';
import { writeAutoDeltaRule } from '../engines/autoDelta/deltaRule';
import { storyOf } from '../engines/heldPositions';
import { protectShorts } from '../engines/price/priceBook';
import { changeDiffRules } from '../engines/price/priceRecords';
import { RangeCheck } from '../engines/price/rangeCheck';
import { followRollingRules } from '../engines/rolling/rollingEngine';
import { changeBandRules, changeRollingRules } from '../engines/rolling/ruleLists';
import { followSpotLevels, writeSpotLevel } from '../engines/spotWise';
import type { AutoDeltaRule, PriceDiffRule } from '../records';
import type { TickPage } from '../ticks/tickPage';

/**
 * Arms every kind of rule that manages open positions, all far from firing. Where positions have a rule each, every one
 * gets it. The returned function makes one pass of each engine.
 */
export const armPositionRules = (page: TickPage): (() => void) => {
  const { cache, primary } = page;
  const indexId = InstrumentIDs.NIFTY!;
  const positions = storyOf(cache, primary.id) ?? [];
  cache.setQueryData(navInsDataKey, {
    instrumentName: 'NIFTY',
    instrumentExpiry: '2026-12-29T14:30:00',
    atmPrice: 24_000,
  });
  cache.setQueryData(atmValuesKey, (values) => ({
    ...values,
    NIFTY: { ...values?.NIFTY, syntheticFuturesPrice: 24_000 },
  }));

  // The runner has put every underlying's list into the cache.
  for (const id of Object.values(InstrumentIDs)) changeRollingRules(cache, id, () => []);
  const band = { upperBound: 90_000, lowerBound: 1, isSynth: false, nextInterval: 50, shiftingPoints: 50 };
  changeBandRules(cache, 'Straddle', indexId, () => [{ ...band, strike: '2-NIFTY' }]);
  changeBandRules(cache, 'Strangle', indexId, () => [{ ...band, ceStrike: '4-NIFTY', peStrike: '6-NIFTY' }]);
  changeRollingRules(cache, indexId, () => [
    { ...band, instrumentName: 'NIFTY', selectedRollingOption: '3' },
  ]);
  const far = { ...initialPriceRule, upperBound: '900', lowerBound: '900', from: 'OTM+3', to: 'OTM+1' };
  for (const selectedRollingOption of ['1', '2', '4']) {
    protectShorts({ ...far, selectedRollingOption }, { cache, positions, setRows: () => {} });
  }
  const difference = { target: 900, type: 'Net', ceInstrumentId: 2, peInstrumentId: 4, isApplicable: true };
  changeDiffRules(cache, () => [difference as PriceDiffRule]);
  for (const { instrumentId, instrument } of positions) {
    writeSpotLevel(cache, instrumentId, { value: '90000', qty: '1', type: 'SL', instrumentId, instrument });
  }
  writeAutoDeltaRule(cache, {
    checkMethod: '1',
    fromDelta: '900',
    fromDeltaPE: '-900',
    maxCount: '1',
  } as AutoDeltaRule);
  changeAtmLevel(cache, 'SL', { value: '900' });

  const [rangeCheck, autoDelta] = [new RangeCheck(), new AutoDeltaEngine()];
  const deltaPage = { ...page, guard: { current: false } } as DeltaPage;
  return () => {
    void autoDelta.pass(deltaPage);
    followSpotLevels(page);
    reachedAtmLevel(200, readAtmLevel(cache, 'SL'), readAtmLevel(cache, 'Target'));
    void rangeCheck.pass(page);
    followRollingRules(page);
  };
};
