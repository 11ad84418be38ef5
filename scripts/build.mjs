import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync, renameSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { root } from './prepare.mjs';

const output = join(root, 'dist');
const stamp = join(output, 'built');

/** Builds pages and programs into dist, unless what is there is newer than every source. */
export const buildWhenStale = async () => {
  // An installed copy holds only what was built.
  if (!existsSync(join(root, 'src'))) return;
  const startedAt = new Date();
  if (!isStale()) return;

  // The build is made aside and then renamed, so that nobody finds half of it. Test files may build at the same time.
  const fresh = `${output}.${randomUUID()}`;
  try {
    await build(fresh);
    writeFileSync(join(fresh, 'built'), '');
    utimesSync(join(fresh, 'built'), startedAt, startedAt);
    if (existsSync(output)) renameSync(output, `${fresh}.old`);
    renameSync(fresh, output);
  } catch (error) {
    // Another process may have put the same build in place meanwhile.
    if (isStale()) throw error;
  } finally {
    for (const folder of [fresh, `${fresh}.old`]) rmSync(folder, { recursive: true, force: true });
  }
};

const isStale = () => !existsSync(stamp) || newestChange(sources()) > statSync(stamp).mtimeMs;

const build = async (dir) => {
  // Tests set this to "test", which would put the slow development version of React into the pages.
  const { NODE_ENV = '' } = process.env;
  process.env.NODE_ENV = 'production';
  const vite = await import('vite');
  const { rolldown } = await import('rolldown');
  await vite.build({
    configFile: join(root, 'vite.config.ts'),
    logLevel: 'warn',
    build: { outDir: join(dir, 'pages') },
  });
  process.env.NODE_ENV = NODE_ENV;

  const bundle = async (input, platform, outputOptions) => {
    const bundled = await rolldown({ cwd: root, logLevel: 'warn', input, platform });
    await bundled.write({ dir, ...outputOptions });
  };
  const programs = {
    main: 'src/main/start.ts',
    launch: 'scripts/launch.ts',
    sandbox: 'sandbox/main.ts',
  };
  await bundle(programs, 'node', { format: 'es', chunkFileNames: 'shared/[name]-[hash].js' });
  const windowBridge = 'src/shell/bridge/windowBridge.ts';
  await bundle({ windowBridge }, 'browser', { format: 'iife' });
};

const sources = () =>
  [
    'src',
    'sandbox',
    'scripts',
    'settings.example.json',
    'package.json',
    'package-lock.json',
    'vite.config.ts',
  ].map((name) => join(root, name));

/** The time of the latest change. Folders count, too, because their time tells when a file was removed. */
const newestChange = (paths) =>
  Math.max(
    ...paths.map((path) => {
      const { mtimeMs, isDirectory } = describe(path);
      if (!isDirectory) return mtimeMs;
      return Math.max(mtimeMs, newestChange(readdirSync(path).map((name) => join(path, name))));
    }),
  );

const describe = (path) => {
  const status = statSync(path);
  return { mtimeMs: status.mtimeMs, isDirectory: status.isDirectory() };
};
