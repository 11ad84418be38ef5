import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { applyDeploymentSettings, type DeploymentSettings } from '../model/deployment';
import { keepInstrumentFile, keptInstrumentFile } from './instrumentFiles';

const FOLDER = 'https://files.test/lists';
let home: string;

const useFolder = (instrumentFolder: string) =>
  applyDeploymentSettings({ model: { instrumentFolder } } as DeploymentSettings);

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'pavona-instruments-'));
  vi.stubEnv('HOME', home);
  useFolder(FOLDER);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

it('keeps the last file of each name, and none of another file store', async () => {
  const address = `${FOLDER}/greek_filtered_data.json`;
  expect(await keptInstrumentFile(address)).toBeNull();
  await keepInstrumentFile(address, 'yesterday');
  await keepInstrumentFile(address, 'today');
  expect(await keptInstrumentFile(address)).toBe('today');

  useFolder('https://others.test/lists');
  expect(await keptInstrumentFile('https://others.test/lists/greek_filtered_data.json')).toBeNull();
});

it.each(['../../secrets.json', '../greek.json', 'greek.json/../../x.json', '.json'])(
  'writes nowhere else (%s)',
  async (name) => {
    await expect(keepInstrumentFile(`${FOLDER}/${name}`, 'bad')).rejects.toThrow('no instrument file');
    await expect(keepInstrumentFile(`https://strange.test/${name}`, 'bad')).rejects.toThrow();
    expect(readdirSync(home)).toEqual([]);
  },
);
