import { beforeAll, expect, it } from 'vitest';
import { sandboxSettings } from '../../../sandbox/settings';
import { applyDeploymentSettings, type BrokerAccount, choosePrimaryBroker } from '../../model';
import type { FormPlace } from '../records';
import { asSaved } from '../savedAccounts';
import { validateBrokerForm } from './brokerFields';
import { draftOf, handleBrokerServerChange, loadBrokerIntoForm, presentIn } from './formRecords';

beforeAll(() => applyDeploymentSettings(sandboxSettings('http://sandbox', '')));

const keys = 'InteractiveApiKey InteractiveSecretKey';
const marketKeys = 'MarketApiKey MarketSecretKey';
const urls = 'MarketUrl InteractiveUrl';

it.each<[string, FormPlace, string]>([
  ['XTS-Morvel', 'list', `${keys} ${marketKeys} ${urls}`],
  ['XTS-NirmalBang', 'list', `${keys} ${marketKeys} ${urls} password`],
  ['XTS-OtherTOTP', 'list', `${keys} ${marketKeys} ${urls} password totp_secret`],
  ['Multitrade-JainamC', 'list', `${keys} InteractiveUrl`],
  ['Greek-Other', 'list', `${marketKeys} ${urls}`],
  ['Greek-Other', 'setUp', `${keys} ${marketKeys} ${urls}`],
  ['Zerodha', 'list', keys],
  ['AngleOne', 'list', `${keys} password`],
  ['Kotak', 'list', 'InteractiveSecretKey password marketUserId totp_secret'],
  ['Kambala', 'list', `InteractiveSecretKey ${urls} totp_secret`],
  ['Kambala', 'setUp', `InteractiveSecretKey ${urls} totp_secret password`],
])('asks of %s in the form "%s" what its login needs', (server, place, fields) => {
  const empty = { ...handleBrokerServerChange({}, server), MarketUrl: '', InteractiveUrl: '' };
  expect(Object.keys(validateBrokerForm(empty, place)).sort()).toEqual(
    `brokerId ${fields}`.split(' ').sort(),
  );
});

it('words its messages by the place of the form', () => {
  const form = { ...handleBrokerServerChange({}, 'Kotak'), hasStaticIp: true };
  expect(validateBrokerForm(form, 'list')).toMatchObject({
    brokerId: 'broker Id is required',
    InteractiveSecretKey: ' Interactive Secret Key is required',
    marketUserId: 'Mobile Number is required',
    ippassword: 'Password is required',
  });
  expect(validateBrokerForm(form, 'setUp')).toMatchObject({
    brokerId: 'Broker Id is required',
    totp_secret: 'Totp_secret is required',
  });
});

const account: BrokerAccount = {
  id: 7,
  role: 'primary',
  brokerServer: 'Multitrade-JainamC',
  brokerName: 'multitrade',
  interactiveUserId: 'M1 ',
  InteractiveUrl: 'https://broker.example//',
  tag: '  ',
  copyTradeStatus: 1,
  multiplier: 2,
  proxyConfig: { host: 'proxy', port: 80, username: 'user', password: 'secret' },
  token: { interactive_token: 'session' },
};

it('saves what was typed over the account as it stands by then', () => {
  const meanwhile = { ...account, copyTradeStatus: 0, multiplier: 0, role: 'secondary' };
  expect(draftOf({ ...loadBrokerIntoForm(account), hasStaticIp: false }, 'list', meanwhile)).toEqual({
    ...meanwhile,
    interactiveUserId: 'M1',
    InteractiveUrl: 'https://broker.example',
    MarketUrl: 'https://broker.example',
    tag: null,
    proxyConfig: undefined,
  });
  expect(draftOf(loadBrokerIntoForm(account), 'list', account).proxyConfig).toEqual(account.proxyConfig);
});

it.each<[string, object, boolean]>([
  ['the same client', { brokerId: 'm1' }, true],
  ['another client', { brokerId: 'M2' }, false],
  ['the same id at another address', { InteractiveUrl: 'https://other.example' }, false],
  ["a dealer's login, which stands for several clients", { isDealer: 1 }, false],
])('sees whether an account is added again: %s', (_, typed, isSame) => {
  const again = { ...loadBrokerIntoForm(account), id: undefined, ...typed };
  expect(presentIn([account], again, 'list')).toBe(isSame ? account : undefined);
});

it('leaves an account that is added again its name and its static IP', () => {
  const saved = { ...account, tag: 'Double' };
  const again = handleBrokerServerChange({ brokerId: 'M1' }, 'Multitrade-JainamC');
  expect(draftOf(again, 'list', saved)).toMatchObject({ tag: 'Double', proxyConfig: account.proxyConfig });
});

it('gives a server no password or code secret that was typed or saved for another', () => {
  const kotak = { ...account, brokerServer: 'Kotak', password: 'PIN', totp_secret: 'SECRET' };
  const moved = handleBrokerServerChange(loadBrokerIntoForm(kotak), 'Zerodha');
  expect(draftOf(moved, 'list', kotak)).toMatchObject({ password: '', totp_secret: '' });
  const typed = handleBrokerServerChange({ password: 'PIN', totp_secret: 'SECRET' }, 'AngleOne');
  expect(draftOf(typed, 'setUp')).toMatchObject({ password: 'PIN', totp_secret: '' });

  // The service may know a password with which the login at the start is filled in.
  const zerodha = { ...account, brokerServer: 'Zerodha', password: 'own' };
  const there = { ...handleBrokerServerChange(loadBrokerIntoForm(zerodha), 'Kotak'), password: 'PIN' };
  expect(draftOf(handleBrokerServerChange(there, 'Zerodha'), 'list', zerodha).password).toBe('own');
});

it.each([true, false])(
  'saves nothing of the paper account with the primary (paper mode %s)',
  (isPaperMode) => {
    expect(asSaved(choosePrimaryBroker([account], isPaperMode, 'token of the user'))).toEqual(account);
  },
);
