import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { followClock } from '../model/clock';
import { deleteCred, getCred, writeCred } from './savedLogins';

let home: string;
let file: string;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'pavona-logins-'));
  vi.stubEnv('HOME', home);
  file = join(home, '.pavona', 'pavona-saved.json');
  setTime(1000);
});

afterEach(() => {
  followClock();
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

const setTime = (time: number) => followClock({ time, at: 0, rate: 0 });
const save = (email: string, data: string) => writeCred({ action: 'save', email, data });
const writeFile = (content: string) => {
  mkdirSync(join(home, '.pavona'), { recursive: true });
  writeFileSync(file, content);
};

it('keeps one login per e-mail, the newest first', () => {
  save('Asha@Example.com ', 'old');
  setTime(2000);
  save('ravi@example.com', 'his');
  setTime(3000);
  expect(save('asha@example.com', 'new')).toBe(true);

  const logins = [
    { email: 'asha@example.com', data: 'new', updatedAt: 3000 },
    { email: 'ravi@example.com', data: 'his', updatedAt: 2000 },
  ];
  expect(getCred()).toEqual(logins);
  expect(readFileSync(file, 'utf8')).toBe(JSON.stringify(logins, null, 2));
  expect(readdirSync(join(home, '.pavona'))).toEqual(['pavona-saved.json']);

  deleteCred('');
  deleteCred('someone@example.com');
  expect(getCred()).toEqual(logins);
  deleteCred(' RAVI@example.com');
  expect(getCred()).toEqual(logins.slice(0, 1));
});

it.each([
  { name: 'a bare text', content: '"cipher"', kept: [{ email: 'saved', data: 'cipher' }] },
  { name: 'a single login', content: '{"email":"a@b.c","data":"x"}', kept: [{ email: 'a@b.c', data: 'x' }] },
  { name: 'damage', content: '[{"email', kept: [] },
])('goes on from a file that holds $name', ({ content, kept }) => {
  writeFile(content);
  setTime(2000);
  save('new@example.com', 'n');
  expect(getCred()).toEqual(
    [{ email: 'new@example.com', data: 'n', updatedAt: 2000 }, ...kept].map((login) =>
      expect.objectContaining(login),
    ),
  );
});

it('writes what is no command as it is, and says when it cannot write', () => {
  expect(getCred()).toBeNull();
  writeCred(['anything']);
  expect(getCred()).toEqual(['anything']);

  vi.spyOn(console, 'error').mockImplementation(() => {});
  rmSync(join(home, '.pavona'), { recursive: true });
  writeFileSync(join(home, '.pavona'), 'in the way');
  expect(save('a@b.c', 'x')).toBe(false);
});

it.skipIf(process.platform === 'win32')('lets no other user of the machine read them', () => {
  save('asha@example.com', 'hers');
  expect([dirname(file), file].map((path) => statSync(path).mode & 0o777)).toEqual([0o700, 0o600]);
});
