import { spawnSync } from 'node:child_process';
import { existsSync, lstatSync, readFileSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const root = dirname(dirname(fileURLToPath(import.meta.url)));

const packagesOf = (path) =>
  existsSync(join(root, path)) ? JSON.parse(readFileSync(join(root, path), 'utf8')).packages : {};

/** npm keeps a list of what it has installed. Optional packages are those of other systems, too. */
const areDependenciesCurrent = () => {
  const installed = packagesOf('node_modules/.package-lock.json');
  return Object.entries(packagesOf('package-lock.json')).every(
    ([path, { version, optional }]) => path === '' || optional || installed[path]?.version === version,
  );
};

/** The build tools fail on an older one, in words that tell nobody why. */
const checkNode = () => {
  const [major, minor] = process.versions.node.split('.').map(Number);
  if (major > 20 || (major === 20 && minor >= 19)) return;
  console.error(`Pavona needs Node 20.19 or newer. This is Node ${process.versions.node}.`);
  process.exit(1);
};

/** The build tools take what follows such a sign for a part of an address. An installed copy needs none. */
const checkFolder = () => {
  if (!/[#?]/.test(root) || !existsSync(join(root, 'src'))) return;
  console.error(`Pavona cannot be built in a folder with "#" or "?" in its path. Move it: ${root}`);
  process.exit(1);
};

/** Installs the dependencies unless they are there and current. */
export const ensureDependencies = () => {
  checkNode();
  checkFolder();
  if (areDependenciesCurrent()) return;
  if (lstatSync(join(root, 'node_modules'), { throwIfNoEntry: false })?.isSymbolicLink()) {
    // npm would empty the folder behind the link, and another copy of the program lives on that.
    console.error('node_modules is a link, and what it leads to is not current. Run "npm ci" there.');
    process.exit(1);
  }
  console.log('Installing the dependencies …');
  // The build needs the development packages, also where the environment leaves them out.
  const options = ['--include=dev', '--no-audit', '--no-fund', '--loglevel=error'];
  const { status } = spawnSync('npm', ['ci', ...options], {
    cwd: root,
    stdio: 'inherit',
    shell: process.platform === 'win32',
  });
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
