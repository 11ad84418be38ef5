import { createHash, generateKeyPairSync, sign } from 'node:crypto';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { devNull, tmpdir } from 'node:os';
import { join } from 'node:path';
import { strToU8, zipSync } from 'fflate';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { applyDeploymentSettings, type DeploymentSettings } from '../model/deployment';
import { FakePlatform, type FakeWindow } from '../shell/platform/testing/fakePlatform';
import { setupAutoUpdater } from './updater';

const { privateKey, publicKey } = generateKeyPairSync('ed25519');
const newProgram = zipSync({ 'package.json': strToU8('new'), dist: { 'main.js': strToU8('new main') } });

let folder: string;
let platform: FakePlatform;
let window: FakeWindow;
let server: Server;
/** What the feed serves. Some tests damage it. */
let feed: { record: Record<string, unknown>; archive: Uint8Array };

const describeRelease = (version: string, archive: Uint8Array) => {
  const sha512 = createHash('sha512').update(archive).digest('base64');
  const signed = Buffer.from([version, archive.length, sha512].join('\n'));
  const signature = sign(null, signed, privateKey).toString('base64');
  return { version, file: 'pavona.zip', size: archive.length, sha512, signature };
};

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'pavona-update-'));
  const programFolder = join(folder, 'program');
  mkdirSync(join(programFolder, 'dist'), { recursive: true });
  writeFileSync(join(programFolder, 'package.json'), 'old');
  writeFileSync(join(programFolder, 'dist', 'old.js'), 'old');
  writeFileSync(join(programFolder, 'settings.json'), 'the user’s');

  feed = { record: describeRelease('1.10.0', newProgram), archive: newProgram };
  server = createServer((request, reply) => {
    reply.end(request.url === '/feed/latest.json' ? JSON.stringify(feed.record) : feed.archive);
  }).listen(0);
  const { port } = server.address() as AddressInfo;
  applyDeploymentSettings({
    shell: {
      updateFeedUrl: `http://127.0.0.1:${port}/feed/latest.json`,
      updatePublicKey: publicKey.export({ type: 'spki', format: 'pem' }),
    },
  } as DeploymentSettings);

  platform = new FakePlatform();
  Object.assign(platform, { packaged: true, version: '1.9.0', programFolder, logFile: devNull });
  window = platform.openWindow({ page: 'index' });
  setupAutoUpdater(platform, window);
});

afterEach(async () => {
  vi.restoreAllMocks();
  server.closeAllConnections();
  await new Promise((closed) => server.close(closed));
  rmSync(folder, { recursive: true });
});

const read = (name: string) => readFileSync(join(platform.programFolder, name), 'utf8');
const statuses = () =>
  window.pushes.filter(({ channel }) => channel === 'update-status').map(({ values }) => values[0]);

it('loads a newer version, puts it in place and restarts', async () => {
  expect(await platform.invoke(window, 'check-update')).toEqual({ version: '1.9.0', newVersion: '1.10.0' });
  expect(platform.boxes.map(({ box }) => box.title)).toEqual(['Pavona Update']);
  await vi.waitFor(() => expect(platform.ended).toBe('restart'));

  expect(statuses()).toEqual([
    { message: 'Checking for updates...' },
    { update: true, version: '1.9.0', newVersion: '1.10.0' },
    { message: 'Update downloaded. Restarting app...' },
  ]);
  expect(window.pushes.filter(({ channel }) => channel === 'download-progress').at(-1)?.values).toMatchObject(
    [{ percent: 100, transferred: newProgram.length, total: newProgram.length }],
  );
  expect([read('package.json'), read('dist/main.js'), read('settings.json')]).toEqual([
    'new',
    'new main',
    'the user’s',
  ]);
  expect(existsSync(join(platform.programFolder, 'dist/old.js'))).toBe(false);
});

const other = Uint8Array.from(newProgram, (byte, index) => (index === 40 ? byte ^ 1 : byte));
it.each([
  { name: 'a changed archive', damage: () => ({ archive: other }), error: /checksum/ },
  { name: 'a cut archive', damage: () => ({ archive: newProgram.subarray(0, 100) }), error: /size/ },
  {
    name: 'a longer archive',
    damage: () => ({ archive: Buffer.concat([newProgram, other]) }),
    error: /size/,
  },
  {
    name: 'a record signed for another version',
    damage: () => ({ record: { ...feed.record, version: '1.11.0' } }),
    error: /signature/,
  },
])('refuses $name and says so', async ({ damage, error }) => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  Object.assign(feed, damage());
  await platform.invoke(window, 'check-update');
  await vi.waitFor(() =>
    expect(statuses().at(-1)).toEqual({ message: 'Update failed', error: expect.stringMatching(error) }),
  );
  expect(platform.ended).toBeUndefined();
  expect(read('package.json')).toBe('old');
});

it('leaves an older version and a program that runs from its sources alone', async () => {
  feed.record = describeRelease('1.8.9', newProgram);
  expect(await platform.invoke(window, 'check-update')).toEqual({ version: '1.9.0' });
  expect(statuses().at(-1)).toEqual({ update: false });

  platform.packaged = false;
  expect(await platform.invoke(window, 'check-update')).toMatchObject({
    message: 'The update feature is only available after the package.',
  });
  expect(platform.boxes).toEqual([]);
});

it('answers "Network error" when the feed cannot be read', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  applyDeploymentSettings({ shell: { updateFeedUrl: 'http://127.0.0.1:1/' } } as DeploymentSettings);
  expect(await platform.invoke(window, 'check-update')).toMatchObject({ message: 'Network error' });
  expect(statuses().at(-1)).toMatchObject({ message: 'Update failed' });
});
