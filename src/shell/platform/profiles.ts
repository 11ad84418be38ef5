import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { now } from '../../model/clock';

const INSTANCE = /^instance-(\d+)$/;

/** The folder for the program's own data, at the place that the system has for such data. */
export const userDataFolder = (): string => {
  const { env, platform } = process;
  if (env.PAVONA_USER_DATA) return env.PAVONA_USER_DATA;
  const home = homedir();
  if (platform === 'win32') return join(env.APPDATA ?? join(home, 'AppData/Roaming'), 'Pavona');
  if (platform === 'darwin') return join(home, 'Library/Application Support/Pavona');
  return join(env.XDG_CONFIG_HOME || join(home, '.config'), 'Pavona');
};

export const instanceFolder = (processId: number): string => join(userDataFolder(), `instance-${processId}`);

/** The folder in which the engine keeps the cache of a profile that stands in the usual place. */
const cacheFolder = (processId: number): string => {
  const { env, platform } = process;
  const caches =
    platform === 'darwin'
      ? join(homedir(), 'Library/Caches')
      : env.XDG_CACHE_HOME || join(homedir(), '.cache');
  return join(caches, 'Pavona', `instance-${processId}`);
};

/** The browser must not save or suggest what the user types, nor show downloads. The program does that itself. */
const preferences = {
  autofill: { profile_enabled: false, credit_card_enabled: false },
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  download_bubble: { partial_view_enabled: false },
};

/** Makes an empty folder for this run. An earlier run with the same process id may have left its rules there. */
export const makeInstanceFolder = (): string => {
  const folder = instanceFolder(process.pid);
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(join(folder, 'Default'), { recursive: true, mode: 0o700 });
  writeFileSync(join(folder, 'Default', 'Preferences'), JSON.stringify(preferences));
  return folder;
};

/** Process ids of the program's copies that are running now, the last started first. */
export const runningInstances = (): number[] => {
  const startOf = (id: number) => statSync(instanceFolder(id)).birthtimeMs;
  return instances()
    .filter(isRunning)
    .sort((a, b) => startOf(b) - startOf(a));
};

const watchFile = (processId: number): string => join(instanceFolder(processId), 'watched-until');

let noted = 0;

/** Notes until when positions may be open that this run watches. The next start reads it, however this run ends. */
export const noteWatched = (until: number): void => {
  if (until === noted) return;
  noted = until;
  writeFileSync(watchFile(process.pid), String(until));
};

/** Process ids of the copies that have noted open positions, whether they still run or not. */
export const watchingInstances = (): number[] =>
  instances().filter(
    (id) => existsSync(watchFile(id)) && Number(readFileSync(watchFile(id), 'utf8')) > now(),
  );

export const forgetWatched = (processId: number): void => rmSync(watchFile(processId), { force: true });

/** Removes the folders of earlier runs, each of which holds a whole browser profile. */
export const removeOldInstances = async (): Promise<void> => {
  const ended = instances().filter((id) => !isRunning(id));
  await removeAll(ended.flatMap((id) => [cacheFolder(id), instanceFolder(id)]));
};

/** Removes what the windows of this run have stored, including the user's sign-in. */
export const removeStoredData = async (): Promise<void> => {
  const folder = instanceFolder(process.pid);
  const names = await readdir(folder).catch(() => []);
  const stored = names.map((name) => join(folder, name)).filter((path) => path !== watchFile(process.pid));
  await removeAll([cacheFolder(process.pid), ...stored]);
};

/** Files that the system still holds are removed at the next start. */
const removeAll = (paths: string[]) =>
  Promise.allSettled(paths.map((path) => rm(path, { recursive: true, force: true, maxRetries: 3 })));

const instances = (): number[] =>
  (existsSync(userDataFolder()) ? readdirSync(userDataFolder()) : [])
    .flatMap((name) => INSTANCE.exec(name)?.[1] ?? [])
    .map(Number);

const isRunning = (processId: number): boolean => {
  try {
    process.kill(processId, 0);
    return true;
  } catch (error) {
    // Another user's process cannot be asked, but it is there.
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
};
