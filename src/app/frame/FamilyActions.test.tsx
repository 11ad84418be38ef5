// @vitest-environment jsdom
import { render } from '@testing-library/react';
import { MemoryRouter } from 'react-router';
import { expect, it, onTestFinished, vi } from 'vitest';
import { demoUsers } from '../../../sandbox';
import { openSandbox } from '../../../sandbox/testing/openSandbox';
import { isSessionUnsaved } from '../../execution/page';
import { brokerAccountsKey, storedAccessToken } from '../../model';
import { createQueryCache, setLocalStorageData } from '../../model/page';
import { StreamProviders } from '../../orderupdates/testing/StreamProviders';
import { askAccountService } from '../../shell/account/page';
import { FamilyActions } from './FamilyActions';
import { forgetUser, loadAccount } from './startupLoad';

await vi.hoisted(() => import('../../marketdata/testing/nodeSockets'));

it.each(['after the screens', 'before the screens'])(
  'begins without a family account whose broker is slow, and takes up its new session that comes %s',
  async (comes) => {
    const sandbox = await openSandbox();
    onTestFinished(() => sandbox.stop());
    const { email, password } = demoUsers[1]!;
    const { store } = sandbox.accountService;
    const { id, accounts } = store.byEmail(email)!;
    const family = accounts.filter(({ role, brokerName }) => role === 'primary' || brokerName === 'Kotak');
    store.save({ id, accounts: family });
    const { access_token } = await askAccountService('userLogin', { email, password });
    setLocalStorageData(storedAccessToken, access_token);
    const cache = createQueryCache();
    onTestFinished(() => forgetUser(cache));
    const session = () => cache.getQueryData(brokerAccountsKey)?.data[1]?.token?.interactive_token ?? '';

    sandbox.faults.set('kotak', { kind: 'late', on: 'tradeApiValidate', times: 1, delay: 5000 });
    expect(await loadAccount(cache)).toBe('restored');
    const former = session();
    const isSaved = () => !cache.getQueryData(brokerAccountsKey)!.data.some(isSessionUnsaved);
    if (comes === 'before the screens') await vi.waitUntil(isSaved, 5000);
    render(
      <StreamProviders cache={cache}>
        <FamilyActions />
      </StreamProviders>,
      { wrapper: MemoryRouter },
    );
    await vi.waitUntil(() => session() !== former);
    expect(sandbox.exchange.session('Kotak', session()).account.broker).toBe('Kotak');
  },
);
