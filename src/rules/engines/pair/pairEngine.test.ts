// @vitest-environment jsdom
import { enqueueSnackbar } from 'notistack';
import { afterEach, expect, test, vi } from 'vitest';
import { atmValuesKey } from '../../../marketdata';
import { defaultContractExpirations, followClock, indexContractExpirationsKey } from '../../../model';
import { createQueryCache } from '../../../model/page';
import { pairRules } from '../../ruleLists';
import { pairRuleOf, stepMarket } from '../../testing/steppingRules';
import { runPairPass } from './pairEngine';

vi.mock('notistack', async (original) => ({ ...(await original<object>()), enqueueSnackbar: vi.fn() }));

afterEach(() => followClock());

test('a rule ends with the first of its contracts, and names what it leaves: the next straddles would fire it', () => {
  followClock({ time: new Date('2026-08-12T09:20:00').getTime(), at: 0, rate: 0 });
  const cache = createQueryCache();
  cache.setQueryData(indexContractExpirationsKey, defaultContractExpirations);
  cache.setQueryData(atmValuesKey, stepMarket().atmValues);
  const contracts = ['NIFTY 11AUG2026', 'SENSEX 13AUG2026'];
  const sold = { action: 'SELL', netQuantity: 1 } as const;
  const activePositions = contracts.map((contract) => ({ ...sold, tradingSymbol: `${contract} CE 1` }));
  pairRules.add(cache, pairRuleOf({ contracts, entryPrice: 600 }));
  pairRules.add(cache, pairRuleOf({ contracts, isEntryDone: true, sl: 600, activePositions }));
  const send = vi.fn();
  runPairPass({ cache, brokerKind: 'xts', priceLegs: vi.fn(), send });
  expect(send).not.toHaveBeenCalled();
  expect(pairRules.read(cache)).toEqual([]);
  const ended = 'Pair rule NIFTY 250 has ended with its contract, NIFTY 11AUG2026.';
  const notices = vi.mocked(enqueueSnackbar).mock.calls.map(([text]) => text);
  expect(notices).toEqual([ended, `${ended} It watches SENSEX 13AUG2026 CE 1 no more.`]);
});
