import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, lstatSync, readFileSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const root = dirname(dirname(fileURLToPath(import.meta.url)));

const packagesOf = (path) =>
  existsSync(join(root, path)) ? JSON.parse(readFileSync(join(root, path), 'utf8')).packages : {};

/** Compares package-lock.json with npm's list of what is installed. Optional packages may be for other systems. */
const areDependenciesCurrent = () => {
  const installed = packagesOf('node_modules/.package-lock.json');
  return Object.entries(packagesOf('package-lock.json')).every(
    ([path, { version, optional }]) => path === '' || optional || installed[path]?.version === version,
  );
};

/** Asks for a newer Node, because the build tools fail on an older one without saying why. */
const checkNode = () => {
  const [major, minor] = process.versions.node.split('.').map(Number);
  if (major > 20 || (major === 20 && minor >= 19)) return;
  console.error(`Pavona needs Node 20.19 or newer. This is Node ${process.versions.node}.`);
  process.exit(1);
};

/** The build tools read the path as an address, which ends at a "#" or "?". An installed copy needs no build tools. */
const checkFolder = () => {
  if (!/[#?]/.test(root) || !existsSync(join(root, 'src'))) return;
  console.error(`Pavona cannot be built in a folder with "#" or "?" in its path. Move it: ${root}`);
  process.exit(1);
};

/** Installs the dependencies unless they are there and current. */
export const ensureDependencies = async () => {
  checkNode();
  checkFolder();
  if (areDependenciesCurrent()) return;
  if (lstatSync(join(root, 'node_modules'), { throwIfNoEntry: false })?.isSymbolicLink()) {
    // npm would empty the folder behind the link, which another copy of the program uses.
    console.error('node_modules is a link, and what it leads to is not current. Run "npm ci" there.');
    process.exit(1);
  }
  console.log('Installing the dependencies …');
  // The build needs the development packages, also where the environment leaves them out.
  const options = ['--include=dev', '--no-audit', '--no-fund', '--loglevel=error'];
  // Left to itself, npm goes on after Ctrl-C, and in the end deletes what the next start has installed.
  const end = () => npm.kill('SIGKILL');
  const signals = ['SIGINT', 'SIGTERM', 'SIGHUP'];
  for (const signal of signals) process.on(signal, end);
  const npm = spawn('npm', ['ci', ...options], {
    cwd: root,
    stdio: 'inherit',
    shell: process.platform === 'win32',
  });
  const [status] = await once(npm, 'exit');
  for (const signal of signals) process.off(signal, end);
  if (status !== 0) process.exit(status ?? 1);
};

/** Runs a program of the repository and answers its exit code. */
export const runTool = (name, ...values) => {
  const folder = join(root, 'node_modules/.bin');
  const { status } = spawnSync(name, values, {
    cwd: root,
    stdio: 'inherit',
    env: { ...process.env, PATH: folder + delimiter + process.env.PATH },
    shell: process.platform === 'win32',
  });
  return status ?? 1;
};
