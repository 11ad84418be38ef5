import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, it } from 'vitest';
import example from '../settings.example.json';
import { readSettings } from './settingsFile';

const folder = mkdtempSync(join(tmpdir(), 'pavona-settings-'));
const path = join(folder, 'settings.json');
afterAll(() => rmSync(folder, { recursive: true }));

const secrets = {
  'model.instrumentAccessKeyId': 'id',
  'model.instrumentAccessSecret': 'secret',
  'model.storeHashKey': '00112233445566778899',
  'gateway.hostLookupPassword': 'word',
  'account.secretKey': 'phrase',
};

/** Writes the example with these values in it; `undefined` leaves a key out. */
const writeSettings = (changes: Record<string, unknown>) => {
  const settings = structuredClone(example);
  for (const [name, value] of Object.entries(changes)) {
    const keys = name.split('.');
    const last = keys.pop()!;
    const section = keys.reduce<object>((inner, key) => inner[key as keyof object], settings);
    Object.assign(section, { [last]: value });
  }
  writeFileSync(path, JSON.stringify(settings));
};

it('takes the example once its secrets are filled in', () => {
  const servers = { Zerodha: { interactiveUrl: 'https://zerodha.test' } };
  const webAddress = 'http://localhost:8080';
  writeSettings({
    ...secrets,
    'logging.site': undefined,
    'gateway.servers': servers,
    'app.webAddress': webAddress,
  });
  expect(readSettings(path)).toMatchObject({ gateway: { servers }, app: { webAddress } });
});

it.each([
  { key: 'account', value: undefined, fault: 'is missing' },
  { key: 'marketData.serverFeedUrl', value: undefined, fault: 'is missing' },
  { key: 'account.secretKey', value: '', fault: 'is empty' },
  { key: 'gateway.zerodha_url', value: 'api.test', fault: 'must be an address that begins with https:' },
  {
    key: 'gateway.zerodha_url',
    value: 'http://api.test',
    fault: 'must be an address that begins with https:',
  },
  { key: 'app.webAddress', value: 'localhost', fault: 'must be an address that begins with https: or http:' },
  {
    key: 'app.webAddress',
    value: 'localhost:8080',
    fault: 'must be an address that begins with https: or http:',
  },
  { key: 'shell.brokerLoginHosts', value: 'sso.test', fault: 'must be a list of texts' },
  { key: 'gateway.HOST_LOOKUP_V2_HOSTS', value: '', fault: 'must be a list of texts' },
  { key: 'gateway.servers.Zeroda', value: {}, fault: 'is not a setting' },
])('names the key: $key $fault', ({ key, value, fault }) => {
  writeSettings({ ...secrets, [key]: value });
  expect(() => readSettings(path)).toThrow(`${path}: "${key}" ${fault}`);
});

it('says in one line that the file is no JSON', () => {
  writeFileSync(path, '{"model": ');
  expect(() => readSettings(path)).toThrow(new RegExp(`^${path} cannot be read: [^\n]+$`));
});

it('reads a file that begins with a byte-order mark', () => {
  writeSettings(secrets);
  writeFileSync(path, `\uFEFF${readFileSync(path, 'utf8')}`);
  expect(readSettings(path).account.secretKey).toBe('phrase');
});

it.each(['null', '[]', '"text"'])('says that %s is no object', (content) => {
  writeFileSync(path, content);
  expect(() => readSettings(path)).toThrow(`${path} must hold an object`);
});
