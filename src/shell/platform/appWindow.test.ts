import { expect, it, vi } from 'vitest';
import { EngineWindow } from './appWindow';
import type { Engine } from './engine';

it('counts as closed when it cannot be opened, so that the user can ask for it again', async () => {
  const report = vi.spyOn(console, 'error').mockImplementation(() => {});
  const failure = new Error('Cannot find context with specified id');
  const source = { address: 'http://127.0.0.1/spotWindow.html', script: '' };
  const options = { page: 'spotWindow', size: { width: 700, height: 500 }, maximized: true } as const;
  const window = new EngineWindow({} as Engine, Promise.reject(failure), source, options);
  await new Promise<void>((settle) => window.onClosed(settle));
  expect(window.isOpen()).toBe(false);
  expect(report.mock.calls).toEqual([['A window does not open:', failure]]);
});
