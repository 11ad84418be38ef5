// @vitest-environment jsdom
import { QueryClient } from '@tanstack/react-query';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { openSandbox } from '../../../sandbox/testing/openSandbox';
import { type BrokerAccount, brokerAccountsKey } from '../../model';
import { getInstrumentData } from '../../model/page';
import { whatIsMissing } from './whatIsMissing';

const sandbox = await openSandbox();
beforeAll(() => getInstrumentData());
afterAll(() => sandbox.stop());

const account = (id: number, brokerServer: string, more = {}) =>
  ({ id, brokerServer, copyTradeStatus: 1, ...more }) as BrokerAccount;

it.each([
  { who: 'Zerodha', accounts: [account(1, 'Zerodha')], advice: 'Regenerate token' },
  {
    who: 'Zerodha and Kotak',
    accounts: [account(1, 'Zerodha'), account(2, 'Kotak')],
    advice: 'Regenerate token',
  },
  { who: 'Kotak', accounts: [account(2, 'Kotak')] },
  { who: 'the paper account', accounts: [account(-1, 'Zerodha', { isPaperTrade: true })] },
])('offers no reload for unread positions where it opens no session: $who', ({ accounts, advice }) => {
  const cache = new QueryClient();
  cache.setQueryData(brokerAccountsKey, { data: accounts });
  expect(whatIsMissing(cache, accounts[0]!, 0)).toMatchObject({ kind: 'positions', advice });
});
