import { expect, it } from 'vitest';
import { Engine } from './engine';

it('passes on why a browser does not open', async () => {
  const cookie = { name: '', value: '' };
  // Node knows none of a browser's options.
  const { firstPage } = new Engine({
    executable: process.execPath,
    profileFolder: '',
    blankPage: '',
    cookie,
    headless: true,
  });
  await expect(firstPage).rejects.toThrow(/without opening a window \(exit code 9\)\.\n.*bad option/);
});
