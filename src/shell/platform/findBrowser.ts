import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';

/** Where Edge, Chrome and Chromium stand on this kind of system, the likeliest first. */
const places = (): string[] => {
  const { env, platform } = process;
  if (platform === 'win32') {
    const folders = [env.LOCALAPPDATA, env.PROGRAMFILES, env['PROGRAMFILES(X86)']].filter((name) => !!name);
    const programs = ['Google/Chrome/Application/chrome.exe', 'Microsoft/Edge/Application/msedge.exe'];
    return programs.flatMap((program) => folders.map((folder) => join(folder!, program)));
  }
  if (platform === 'darwin') {
    return ['Google Chrome', 'Microsoft Edge', 'Chromium'].map(
      (name) => `/Applications/${name}.app/Contents/MacOS/${name}`,
    );
  }
  const names = ['google-chrome-stable', 'google-chrome', 'chromium', 'chromium-browser', 'microsoft-edge'];
  return names.flatMap((name) => (env.PATH ?? '').split(delimiter).map((folder) => join(folder, name)));
};

/** The browser whose engine opens the windows; the environment's PAVONA_BROWSER chooses another one. */
export const findBrowser = (): string | undefined => process.env.PAVONA_BROWSER || places().find(existsSync);
