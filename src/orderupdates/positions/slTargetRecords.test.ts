// @vitest-environment jsdom
import { QueryClient } from '@tanstack/react-query';
import { expect, test } from 'vitest';
import { applyDeploymentSettings, type DeploymentSettings } from '../../model';
import { getStoredValue, removeLocalStorageData } from '../../model/page';
import { storedSlTarget } from '../storedKeys';
import { moveStopLoss, writeSlTarget } from './slTargetRecords';

test('a page that goes stores its trailed stop losses, but none that storage has been rid of', () => {
  applyDeploymentSettings({ model: { storeHashKey: 'test' } } as DeploymentSettings);
  const cache = new QueryClient();
  for (const id of [1, 2]) {
    writeSlTarget(cache, 'sl', id, { value: '120', trailing: true });
    moveStopLoss(cache, id, { value: '115', trailing: true });
  }
  removeLocalStorageData(storedSlTarget('sl', 2));
  dispatchEvent(new Event('pagehide'));
  expect([1, 2].map((id) => getStoredValue(storedSlTarget('sl', id))?.data.value)).toEqual([
    '115',
    undefined,
  ]);
});
