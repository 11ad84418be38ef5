// @vitest-environment jsdom
import { render, waitFor } from '@testing-library/react';
import { SnackbarProvider } from 'notistack';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { demoUsers, type Sandbox } from '../../../sandbox';
import { openSandbox } from '../../../sandbox/testing/openSandbox';
import { storedAccessToken } from '../../model';
import { setLocalStorageData } from '../../model/page';
import { askAccountService, upsertUserSettings, userPreloadData } from '../../shell/account/page';
import { ModeNotice } from './ModeNotice';

let sandbox: Sandbox;
beforeAll(async () => {
  sandbox = await openSandbox();
});
afterAll(() => sandbox.stop());

it('a page keeps the mode that it has started with, and says so when another copy has switched it', async () => {
  const { email, password } = demoUsers[1]!;
  const { access_token } = await askAccountService('userLogin', { email, password });
  setLocalStorageData(storedAccessToken, access_token);
  await userPreloadData();
  const { baseElement } = render(
    <SnackbarProvider>
      <ModeNotice />
    </SnackbarProvider>,
  );
  const user = () => sandbox.accountService.store.byEmail(email)!;
  sandbox.accountService.store.save({ id: user().id, settings: { ...user().settings, isPaperMode: 1 } });

  expect(await upsertUserSettings({ isPaperMode: 0, hedge_interval: 4 })).toMatchObject({
    isPaperMode: 0,
    hedge_interval: 4,
  });
  expect(user().settings).toMatchObject({ isPaperMode: 1, hedge_interval: 4 });
  await waitFor(() => expect(baseElement.textContent).toMatch(/switched to paper trading.*trading live/));

  await userPreloadData();
  await waitFor(() => expect(baseElement.textContent).toBe(''));
  // The user's own switch.
  await upsertUserSettings({ isPaperMode: 0 });
  expect(user().settings).toMatchObject({ isPaperMode: 0 });
});
