// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { type ReactNode, useState } from 'react';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { mtmKey } from '../../execution';
import {
  applyDeploymentSettings,
  type BrokerAccount,
  type BrokersAlias,
  brokerAccountsKey,
  type DeploymentSettings,
  followClock,
  storedAccessToken,
} from '../../model';
import { getInstrumentData } from '../../model/instruments/instrumentFiles';
import { clearAllLocalStorageData, InstrumentStoreProvider, setLocalStorageData } from '../../model/page';
import { userSettingsKey } from '../../model/user/keys';
import type { UserSettings } from '../../model/user/records';
import { mtmSlTargetKey } from '../../rules';
import { changeMtmRecord, storedMtmRecord } from '../../rules/page';
import { NoticeProvider } from '../../ui/notices/NoticeProvider';
import { ThemeProviderWithContext, useThemeContext } from '../../ui/theme/ThemeProviderWithContext';
import { openDesktop } from '../testing/desktop';
import { SettingStoreProvider } from './SettingStoreProvider';
import { SettingsForm } from './SettingsForm';

vi.mock('../../model/instruments/instrumentFiles');

let cache: QueryClient;
let desktop: ReturnType<typeof openDesktop>;
/** What the account service keeps. */
let kept: UserSettings;
let failure: string | undefined;
/** The service answers once this has ended. */
let delay: Promise<void> | undefined;

const answer = (change: (payload: UserSettings) => UserSettings) => async (call: object) => {
  await delay;
  if (failure !== undefined) throw new Error(failure);
  kept = change('reqPayload' in call ? (call.reqPayload as UserSettings) : kept);
  return { data: kept };
};

const Drawer = ({ children }: { children: ReactNode }) => {
  const [isOpen, setIsOpen] = useState(true);
  return (
    <>
      <button type="button" aria-label="Close drawer" onClick={() => setIsOpen((present) => !present)} />
      {isOpen && children}
    </>
  );
};
const Mode = () => <output>{useThemeContext().themeMode}</output>;

const open = (settings: UserSettings, brokerName: BrokersAlias = 'xts') => {
  kept = settings;
  cache.setQueryData(userSettingsKey, settings);
  cache.setQueryData(brokerAccountsKey, { data: [{ id: 7, role: 'primary', brokerName } as BrokerAccount] });
  render(
    <QueryClientProvider client={cache}>
      <ThemeProviderWithContext>
        <InstrumentStoreProvider>
          <NoticeProvider>
            <Drawer>
              <SettingStoreProvider>
                <SettingsForm />
                <Mode />
              </SettingStoreProvider>
            </Drawer>
          </NoticeProvider>
        </InstrumentStoreProvider>
      </ThemeProviderWithContext>
    </QueryClientProvider>,
  );
};

const press = (name: string, role = 'button') => userEvent.click(screen.getByRole(role, { name }));
const field = (label: string) => screen.getByLabelText<HTMLInputElement>(label);
const type = async (label: string, text: string) => {
  await userEvent.clear(field(label));
  if (text) await userEvent.type(field(label), text);
};
const choose = async (label: string, entry: string, within_ = screen as Pick<typeof screen, 'getByRole'>) => {
  fireEvent.mouseDown(within_.getByRole('combobox', { name: label }));
  fireEvent.click(await screen.findByRole('option', { name: entry }));
  await waitFor(() => expect(screen.queryByRole('listbox')).toBeNull());
};
const save = async () => {
  await press('Save Settings');
  await screen.findByText('Settings saved successfully');
};

beforeEach(() => {
  applyDeploymentSettings({
    model: { storeHashKey: '0123456789ABCDEF0123' },
    logging: {},
    app: {},
  } as DeploymentSettings);
  vi.mocked(getInstrumentData).mockResolvedValue({ indexContractExpirations: {} } as never);
  failure = undefined;
  delay = undefined;
  cache = new QueryClient({ defaultOptions: { queries: { staleTime: Number.POSITIVE_INFINITY } } });
  setLocalStorageData(storedAccessToken, 'token');
  desktop = openDesktop({
    fetchUserSettings: answer((present) => present),
    upsertUserSetting: answer((payload) => payload),
    resetUserSetting: answer(() => ({ isPaperMode: 1, theme_mode: 'dark', lot_multiplier: 2 })),
  });
});

afterEach(() => {
  cleanup();
  followClock();
  desktop.close();
  clearAllLocalStorageData();
});

describe('what the fields make of their settings', () => {
  it('stores numbers without a sign, and texts as they are typed', async () => {
    open({
      lot_multiplier: 4,
      nifty_interval: 200,
      max_quantity: 0,
      order_slice_lot: 0,
      unknown: 'kept',
    } as UserSettings);
    await type('Lot Multiplier', '-0.05');
    await type('Sensex Default Qty', '0');
    expect(field('Sensex Default Qty').value).toBe('');
    await type('Order Retry', '0');
    await press('Clear Nifty Interval');
    await choose('Initial Move To', 'Strike +ITM3');
    await press('Default Hedge', 'switch');

    await press('RMS', 'tab');
    expect([field('Max Quantity').value, field('Order Slice (Lots)').value]).toEqual(['', '0']);
    await choose('Max Strike to Order', 'ATM');
    await choose('Stoploss Mode', 'Trailing Stoploss');
    await choose('Fraction', '1/2', within(screen.getByRole('group', { name: 'Stoploss' })));
    await choose('Action', 'Close', within(screen.getByRole('group', { name: 'Stoploss' })));
    await choose('Action', 'Away', within(screen.getByRole('group', { name: 'Target' })));
    await type('MTM Stoploss', '-5000');
    await save();
    expect(kept).toEqual({
      unknown: 'kept',
      lot_multiplier: 0.05,
      sensex_default_qty: 0,
      retryOrder: '0',
      nifty_interval: 0,
      initial_move_to: -3,
      is_hedge: 1,
      max_quantity: 0,
      order_slice_lot: 0,
      max_strike: 0,
      is_trailing: true,
      sl_quantity: '1/2 Close1',
      target_quantity: '1 Away1',
      predefined_mtm_sl: -5000,
      strike_range: 10,
      theme_mode: 'light',
    });
    await press('Clear Max Strike to Order');
    // No second notice comes while the first is fading.
    await press('Save Settings');
    await waitFor(() => expect(kept.max_strike).toBe(''));
  });

  it.each<[BrokersAlias, string[]]>([
    ['xts', ['Position Filter', 'TimeInForce', 'Order Retry', 'Selftrade Retry']],
    ['Greek', ['Position Filter']],
    ['Kambala', ['TimeInForce', 'Order Retry', 'Selftrade Retry']],
    ['multitrade', ['Order Retry', 'Selftrade Retry']],
    ['Upstox', []],
  ])('shows at %s what that broker knows: %j', (brokerName, shown) => {
    open({ isNetWise: 0 }, brokerName);
    const special = ['Position Filter', 'TimeInForce', 'Order Retry', 'Selftrade Retry'];
    expect(special.filter((label) => screen.queryByLabelText(label))).toEqual(shown);
  });

  it('shows what the program does where nothing has been chosen', () => {
    open({});
    const shown = ['Position Filter', 'Quantity RoundOff', 'Initial Move To'].map(
      (name) => screen.getByRole('combobox', { name }).textContent,
    );
    expect(shown).toEqual(['Net Wise', 'Lower', 'Strike +OTM3']);
  });

  it('leaves a switch alone when its help is pressed', async () => {
    open({});
    const label = screen.getByText('Default Hedge').closest('label')!;
    await userEvent.click(label.querySelector('svg')!);
    expect(within(label).getByRole<HTMLInputElement>('switch').checked).toBe(false);
    await userEvent.click(screen.getByText('Default Hedge'));
    expect(within(label).getByRole<HTMLInputElement>('switch').checked).toBe(true);
  });
});

describe('a save', () => {
  const trailed = { value: '1500.00', trailing: true, slAnchorMtm: 2000, highestMtmSeen: 2100, qty: '0.5 L' };

  it.each([
    ['leaves a trailed stop loss alone', '1000', trailed],
    [
      'sets a new stop loss and follows the MTM afresh',
      '1200',
      { ...trailed, value: '1200.00', slAnchorMtm: null, highestMtmSeen: null },
    ],
    ['keeps a stop loss at 0', '0', { ...trailed, value: '0.00', slAnchorMtm: null, highestMtmSeen: null }],
    [
      'ends the stop loss that was emptied',
      '',
      { value: null, trailing: false, slAnchorMtm: null, highestMtmSeen: null, qty: '0.5 L' },
    ],
  ])('%s', async (_, typed, expected) => {
    cache.setQueryData(mtmKey(7), { data: 2100 });
    changeMtmRecord(cache, 'SL', trailed);
    open({ predefined_mtm_sl: 1000 });
    await press('RMS', 'tab');
    await type('MTM Stoploss', typed);
    await save();
    expect(cache.getQueryData(mtmSlTargetKey('SL'))).toEqual({ ...expected, isManual: true });
    expect(Number(storedMtmRecord('SL')?.value)).toBe(Number(expected.value));
    expect(field('MTM Stoploss').value).toBe(typed);
  });

  it('sets a stop loss at 0 where the service has a 0 for none, as a text that a reload takes for set', async () => {
    cache.setQueryData(mtmKey(7), { data: 2100 });
    open({ predefined_mtm_sl: 0 });
    await press('RMS', 'tab');
    await type('MTM Stoploss', '0');
    await save();
    expect(storedMtmRecord('SL')?.value).toBe('0');
  });

  it('is refused while anything is wrong, also where no field shows it', async () => {
    open({ limit_price: 60 });
    await press('Save Settings');
    await screen.findByText('Please fix validation errors before saving');
    expect(desktop.invoke).not.toHaveBeenCalledWith('upsertUserSetting', expect.anything());
    await choose('Order Type', 'Market Limit');
    screen.getByText('Market Protection % should be lesser or equal to 50.');
  });

  it('is not refused for a limit that the MTM has passed since it was saved', async () => {
    open({ predefined_mtm_sl: 1000 });
    await save();
    await press('RMS', 'tab');
    await type('MTM Stoploss', '1100');
    screen.getByText('Value must be lesser than 0.00.');
  });

  it('is not refused where the service answers limits that nobody has set as texts', async () => {
    open({ predefined_mtm_sl: '0', predefined_mtm_target: '0.00' });
    await save();
    await press('RMS', 'tab');
    expect([field('MTM Stoploss').value, field('MTM Target').value]).toEqual(['', '']);
  });

  it('takes along what was typed before another control changed the settings', async () => {
    open({ lot_multiplier: 4, hedge_interval: 5 });
    await type('Lot Multiplier', '6');
    act(() => void cache.setQueryData(userSettingsKey, { lot_multiplier: 4, hedge_interval: 7 }));
    await waitFor(() => expect(field('Default Hedge Distance').value).toBe('7'));
    await save();
    expect(kept).toMatchObject({ lot_multiplier: 6, hedge_interval: 7 });
  });

  it('asks before another strike interval leads an account that copies at other strikes astray', async () => {
    open({ sensex_interval: 200 });
    const half = { id: 8, role: 'secondary', tag: 'Half', copy_to: 2 } as BrokerAccount;
    act(() => void cache.setQueryData(brokerAccountsKey, (list) => ({ data: [...list!.data, half] })));
    // The page still uses the original interval.
    await press('Clear Sensex Interval');
    await save();
    await choose('Nifty Interval', '100');
    await press('Save Settings');
    within(await screen.findByRole('dialog')).getByText(/shift of Half counts in strike intervals/);
    await press('Cancel');
    await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
    expect(kept.nifty_interval).toBeUndefined();
    await press('Save Settings');
    await userEvent.click(within(await screen.findByRole('dialog')).getByRole('button', { name: 'Save' }));
    await waitFor(() => expect(kept.nifty_interval).toBe(100));
  });

  it.each([
    [{}, 'Nifty Interval', '100', ['The new strike interval counts only after a reload of the page']],
    [
      { isNetWise: 1 },
      'Position Filter',
      'Day Wise',
      ['Reload the page before you trade on: the position filter has changed'],
    ],
    [{ nifty_interval: 100 }, 'Order Type', 'Market Limit', []],
  ])('of %j says what needs a reload: %s %s', async (settings, label, entry, told) => {
    open(settings);
    await choose(label, entry);
    await save();
    expect(screen.queryAllByText(/reload/i).map(({ textContent }) => textContent)).toEqual(told);
  });

  it('waits for what a form is still saving that has been closed', async () => {
    open({ lot_multiplier: 4 });
    let answerNow = () => {};
    delay = new Promise((resolve) => {
      answerNow = resolve;
    });
    await type('Lot Multiplier', '6');
    await press('Save Settings');
    for (const _ of ['closed', 'open again']) await press('Close drawer');
    await type('Nifty Default Qty', '650');
    expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Save Settings' }).disabled).toBe(true);
    answerNow();
    await screen.findByText('Settings saved successfully');
    await press('Save Settings');
    await waitFor(() => expect(kept).toMatchObject({ lot_multiplier: 6, nifty_default_qty: 650 }));
  });

  it('keeps what was typed when it fails, and says why', async () => {
    open({ lot_multiplier: 4 });
    await type('Lot Multiplier', '6');
    failure = JSON.stringify({ isError: true, statusCode: 500, errorData: { message: 'Out of order' } });
    await press('Save Settings');
    await screen.findByText('Save failed: Out of order');
    expect(field('Lot Multiplier').value).toBe('6');
    expect(cache.getQueryData(userSettingsKey)).toEqual({ lot_multiplier: 4 });
  });
});

it.each([
  { what: 'typed', act: () => type('Order Retry', '6'), notices: 1 },
  { what: 'saved', act: () => type('Order Retry', '6').then(save), notices: 0 },
  { what: 'put back', act: () => type('Order Retry', '6').then(() => type('Order Retry', '3')), notices: 0 },
  {
    what: 'switched on and off',
    act: () => press('Default Hedge', 'switch').then(() => press('Default Hedge', 'switch')),
    notices: 0,
  },
])('a form that closes with what was $what tells $notices times that it is not saved', async (change) => {
  open({ retryOrder: 3 });
  await change.act();
  await press('Close drawer');
  expect(screen.queryAllByText('Your changes to the settings are not saved')).toHaveLength(change.notices);
});

describe('a reset', () => {
  it('empties the form, ends the MTM limits and loads what the service has made of the settings', async () => {
    open({ isPaperMode: 1, hedge_interval: 9, predefined_mtm_sl: -5000 });
    expect(cache.getQueryData(mtmSlTargetKey('SL'))?.value).toBe('-5000.00');
    const papers = vi.fn();
    cache.getQueryCache().subscribe(() => papers(cache.getQueryData(userSettingsKey)?.isPaperMode));
    await press('Reset');
    await screen.findByText('Settings reset to default');
    await waitFor(() => expect(field('Lot Multiplier').value).toBe('2'));
    expect(field('Default Hedge Distance').value).toBe('');
    expect(document.querySelector('output')?.textContent).toBe('dark');
    expect(cache.getQueryData(mtmSlTargetKey('SL'))?.value).toBeNull();
    // Orders go to live accounts while the settings do not say that trading is on paper.
    expect(papers).not.toHaveBeenCalledWith(undefined);
  });

  it('changes nothing when it fails', async () => {
    open({ hedge_interval: 9 });
    failure = '';
    await press('Reset');
    await screen.findByText('Reset failed:');
    expect(field('Default Hedge Distance').value).toBe('9');
  });
});
