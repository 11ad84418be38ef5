import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';

/** Where Edge, Chrome and Chromium stand on this kind of system, the likeliest first. */
const places = () => {
  const { env, platform } = process;
  if (platform === 'win32') {
    const folders = [env.LOCALAPPDATA, env.PROGRAMFILES, env['PROGRAMFILES(X86)']].filter(Boolean);
    const programs = ['Google/Chrome/Application/chrome.exe', 'Microsoft/Edge/Application/msedge.exe'];
    return programs.flatMap((program) => folders.map((folder) => join(folder, program)));
  }
  if (platform === 'darwin') {
    return ['Google Chrome', 'Microsoft Edge', 'Chromium'].map(
      (name) => `/Applications/${name}.app/Contents/MacOS/${name}`,
    );
  }
  const names = ['google-chrome-stable', 'google-chrome', 'chromium', 'chromium-browser', 'microsoft-edge'];
  return names.flatMap((name) => (env.PATH ?? '').split(delimiter).map((folder) => join(folder, name)));
};

const canInstall = () => existsSync('/etc/debian_version') && process.getuid?.() === 0;

const install = () => {
  console.log('Installing Chromium, which opens the windows …');
  const packages = ['chromium', 'fonts-liberation', 'fonts-noto-color-emoji'];
  const options = { stdio: ['ignore', 'ignore', 'inherit'] };
  spawnSync('apt-get', ['update'], options);
  // What Chromium recommends besides fonts would bring printers and a network service to the machine.
  spawnSync('apt-get', ['install', '--yes', '--no-install-recommends', ...packages], {
    ...options,
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
  });
  return places().find(existsSync);
};

const installCommand = () => {
  if (process.platform === 'win32') return 'winget install Microsoft.Edge';
  if (process.platform === 'darwin') return 'brew install --cask chromium';
  return existsSync('/etc/debian_version')
    ? 'sudo apt-get install chromium'
    : 'with your package manager, as "chromium"';
};

/**
 * The browser whose engine opens the windows. PAVONA_BROWSER may choose one, and is set here for all programs that are
 * started later. A missing browser is installed where that is possible.
 */
export const ensureBrowser = () => {
  const browser = process.env.PAVONA_BROWSER || places().find(existsSync) || (canInstall() && install());
  if (!browser) {
    console.error(`Pavona opens its windows with Edge, Chrome or Chromium. Install one: ${installCommand()}`);
    process.exit(1);
  }
  process.env.PAVONA_BROWSER = browser;
  return browser;
};
