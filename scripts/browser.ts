import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { findBrowser } from '../src/shell/platform/main';

/** The browser that opens the windows. Where that can be done, a missing one is installed. */
export const ensureBrowser = (): string => {
  const browser = findBrowser() ?? (canInstall() ? install() : undefined);
  if (browser) return browser;
  throw new Error(`Pavona opens its windows with Edge, Chrome or Chromium. Install one: ${installCommand()}`);
};

const canInstall = () => existsSync('/etc/debian_version') && process.getuid?.() === 0;

const install = () => {
  console.log('Installing Chromium, which opens the windows …');
  const packages = ['chromium', 'fonts-liberation', 'fonts-noto-color-emoji'];
  const options = { stdio: ['ignore', 'ignore', 'inherit'] as ['ignore', 'ignore', 'inherit'] };
  spawnSync('apt-get', ['update'], options);
  // What it recommends besides fonts would bring printers and a network service to the machine.
  spawnSync('apt-get', ['install', '--yes', '--no-install-recommends', ...packages], {
    ...options,
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
  });
  return findBrowser();
};

const installCommand = () => {
  if (process.platform === 'win32') return 'winget install Microsoft.Edge';
  if (process.platform === 'darwin') return 'brew install --cask chromium';
  return existsSync('/etc/debian_version')
    ? 'sudo apt-get install chromium'
    : 'with your package manager, as "chromium"';
};
