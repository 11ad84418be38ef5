import { execFile } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { forgetWatched, instanceFolder, runningInstances, watchingInstances } from './profiles';

const run = promisify(execFile);

/** The socket at which a running copy of the program takes links. */
const linkSocket = (processId: number): string =>
  process.platform === 'win32'
    ? `\\\\.\\pipe\\pavona-links-${processId}`
    : join(instanceFolder(processId), 'links');

export const receiveLinks = (onLink: (link: string) => void): void => {
  const server = createServer((connection) => {
    let text = '';
    connection.setEncoding('utf8').on('data', (part) => {
      text += part;
    });
    // The text is empty when another copy only asks whether this one is running.
    connection.on('end', () => text && onLink(text)).on('error', () => {});
  });
  server.on('error', (error) => console.warn('Links do not reach the program:', error.message));
  server.listen(linkSocket(process.pid)).unref();
};

/** Hands the link to the copy that was started last; false when none is running. */
export const deliverLink = async (link: string): Promise<boolean> => {
  for (const processId of runningInstances()) {
    if (await send(linkSocket(processId), link)) return true;
  }
  return false;
};

/** Asks at the link sockets. A process id is not enough: after a restart of the machine, any program may have it. */
const areCopies = (processIds: number[]) => Promise.all(processIds.map((id) => send(linkSocket(id), '')));

export const isAnotherCopyRunning = async (): Promise<boolean> =>
  (await areCopies(runningInstances().filter((id) => id !== process.pid))).includes(true);

/** Whether copies have ended while positions that they watched were open. Call it once, before `makeInstanceFolder`. */
export const areLeftUnwatched = async (): Promise<boolean> => {
  const watching = watchingInstances();
  const areRunning = await areCopies(watching);
  const ended = watching.filter((_, place) => !areRunning[place]);
  ended.forEach(forgetWatched);
  return ended.length > 0;
};

const send = (socket: string, link: string): Promise<boolean> =>
  new Promise((settle) => {
    const connection = connect(socket, () => connection.end(link, () => settle(true)));
    connection.on('error', () => settle(false));
  });

/** Makes the system run this command, followed by the link, for every link of the scheme. */
export const registerLinkScheme = async (scheme: string, command: string[]): Promise<void> => {
  const quoted = command.map((part) => `"${part}"`).join(' ');
  if (process.platform === 'win32') await registerOnWindows(scheme, `${quoted} "%1"`);
  if (process.platform === 'linux') await registerOnDesktop(scheme, `${quoted} %u`);
};

const registerOnWindows = async (scheme: string, command: string) => {
  const key = `HKCU\\Software\\Classes\\${scheme}`;
  const add = (...values: string[]) => run('reg', ['add', ...values, '/f'], { windowsHide: true });
  await add(key, '/v', 'URL Protocol', '/d', '');
  await add(`${key}\\shell\\open\\command`, '/ve', '/d', command);
};

const registerOnDesktop = async (scheme: string, command: string) => {
  const folder = join(process.env.XDG_DATA_HOME || join(homedir(), '.local/share'), 'applications');
  const name = `${scheme}-links.desktop`;
  const type = `x-scheme-handler/${scheme}`;
  mkdirSync(folder, { recursive: true });
  writeFileSync(
    join(folder, name),
    `[Desktop Entry]\nType=Application\nName=Pavona\nExec=${command}\nNoDisplay=true\nMimeType=${type};\n`,
  );
  await run('xdg-mime', ['default', name, type]);
};
