// @vitest-environment jsdom
import { fireEvent, screen } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { openPage } from '../../../dashboard/testing/openPage';
import { clearAllLocalStorageData } from '../../../model/page';
import { spotWiseSlTargetKey } from '../../../orderupdates';
import { writeSpotLevel } from '../../../rules/page';
import { positionOf } from '../../../rules/testing/positions';
import { buildPositionGridRows } from '../positionRows';
import { SpotWiseSlTarget } from './SpotWiseSlTarget';

vi.mock('../../../model/instruments/instrumentFiles', () => {
  const contract = { expiry: '2026-08-18T14:30:00', LotSize: 65, FreezeQty: 1800 };
  return { getInstrumentData: async () => ({ indexContractExpirations: { NIFTY: [contract] } }) };
});

test('a standing level takes another action at once, as the trader may leave the positions', async () => {
  const [row] = buildPositionGridRows([positionOf('NIFTY 18AUG2026 CE 24500', -130)], 'Sold', false);
  const { cache, close } = await openPage(<SpotWiseSlTarget data={row!} />);
  const level = {
    value: '24600',
    qty: '1',
    instrumentId: row!.instrumentId,
    type: 'SL',
    instrument: 'NIFTY',
  } as const;
  writeSpotLevel(cache, row!.instrumentId, level);
  fireEvent.click(await screen.findByText('1'));
  fireEvent.click(screen.getByRole('menuitem', { name: '1/2' }));
  expect(cache.getQueryData(spotWiseSlTargetKey)?.data).toEqual([{ ...level, qty: '1/2' }]);
  close();
  clearAllLocalStorageData();
});
