import { deployment } from '../model/deployment';
import type { AppWindow, Platform } from '../shell/platform';
import type { UpdateCheckResult } from '../shell/records';
import { installUpdate } from './installUpdate';
import { appendAsync, formatLogLine } from './logFiles';
import { downloadUpdate, isNewer, readUpdateFeed, type UpdateRecord } from './updateFeed';

/** Looks for a newer version when the page asks, loads it at once and restarts the program into it. */
export const setupAutoUpdater = (platform: Platform, mainWindow: AppWindow): void => {
  let available: UpdateRecord | undefined;
  let archive: Uint8Array | undefined;
  let isDownloading = false;

  const note = (message: string) =>
    void appendAsync(platform.logFile, [formatLogLine({ message, level: 'info' })]);

  const fail = (error: unknown) => {
    console.error('Update error:', error);
    note(`Update failed: ${textOf(error)}`);
    mainWindow.push('update-status', { message: 'Update failed', error: textOf(error) });
  };

  const check = async (): Promise<UpdateCheckResult | null> => {
    if (!platform.packaged)
      return {
        message: 'The update feature is only available after the package.',
        error: 'The program runs from its sources.',
      };
    if (!deployment().shell.updateFeedUrl) return null;

    mainWindow.push('update-status', { message: 'Checking for updates...' });
    try {
      const update = await readUpdateFeed();
      note(`Running version ${platform.version}, newest version ${update.version}`);
      if (!isNewer(update.version, platform.version)) {
        mainWindow.push('update-status', { update: false });
        return { version: platform.version };
      }
      available = update;
      announce(update.version);
      return { version: platform.version, newVersion: update.version };
    } catch (error) {
      fail(error);
      return { message: 'Network error', error: textOf(error) };
    }
  };

  const announce = (newVersion: string) => {
    mainWindow.push('update-status', { update: true, version: platform.version, newVersion });
    if (isDownloading) return;
    platform.showMessageBox(mainWindow, {
      kind: 'info',
      title: 'Pavona Update',
      message:
        'A new version of Pavona is being downloaded. Do not close the app. It will update automatically once completed.',
    });
    download();
  };

  const download = async () => {
    if (!available || isDownloading) return;
    isDownloading = true;
    try {
      archive = await downloadUpdate(available, (progress) => mainWindow.push('download-progress', progress));
      mainWindow.push('update-status', { message: 'Update downloaded. Restarting app...' });
      install();
    } catch (error) {
      fail(error);
    }
    isDownloading = false;
  };

  const install = () => {
    if (!archive) return;
    installUpdate(archive, platform.programFolder);
    note(`Installed version ${available?.version}`);
    platform.restart();
  };

  platform.handle('check-update', check);
  platform.handle('start-download', download);
  platform.handle('quit-and-install', install);
};

const textOf = (error: unknown) => (error instanceof Error ? error.message : String(error));
