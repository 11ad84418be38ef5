import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { areLeftUnwatched, receiveLinks } from './links';
import { instanceFolder, noteWatched } from './profiles';

it('tells once of positions that an ended copy has left, also where another program has its process id', async () => {
  const soon = Date.now() + 60_000;
  mkdirSync(instanceFolder(process.pid), { recursive: true });
  receiveLinks(() => {});
  noteWatched(soon);
  expect(await areLeftUnwatched()).toBe(false);

  const ended = instanceFolder(process.ppid);
  mkdirSync(ended);
  writeFileSync(join(ended, 'watched-until'), String(soon));
  expect([await areLeftUnwatched(), await areLeftUnwatched()]).toEqual([true, false]);
});
