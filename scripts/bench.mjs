// Runs the measurements in bench/ and prints their results, mostly as ratios to the simplest way of doing the same.
// What follows "npm run bench --" chooses files by name.
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { ensureBrowser } from './browser.mjs';
import { buildWhenStale } from './build.mjs';
import { ensureDependencies, root } from './prepare.mjs';

const print = ({ name, value, unit, atMost, atLeast }) => {
  const figure = value.toLocaleString('en', { maximumFractionDigits: unit === 'x' ? 2 : 1 });
  const aim = atMost === undefined ? atLeast && `at least ${atLeast}` : `at most ${atMost}`;
  const isMet = value <= (atMost ?? Infinity) && value >= (atLeast ?? -Infinity);
  const line = `${name.padEnd(72)}${figure.padStart(9)} ${unit.padEnd(4)}${(aim ?? '').padEnd(15)}`;
  console.log(isMet ? line.trimEnd() : `${line}MISSED`);
};

/** Measures in another process, to keep its output out of the figures. The output is printed after a failure. */
const run = async (file) => {
  const child = fork(import.meta.filename, [file], {
    stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
    serialization: 'advanced',
  });
  const complaints = [];
  child.on('message', (figures) => figures.forEach(print));
  child.stderr.on('data', (text) => complaints.push(text));
  const [code] = await once(child, 'exit');
  if (code === 0) return;
  console.error(`${file} has failed:\n${Buffer.concat(complaints)}`);
  process.exitCode = 1;
};

const measure = async (file) => {
  const { runnerImport } = await import('vite');
  const { module } = await runnerImport(join(root, 'bench', file), { configFile: false, logLevel: 'error' });
  for (const figuresOf of Object.values(module)) {
    const figures = await figuresOf();
    await new Promise((sent) => process.send(figures, sent));
  }
};

const chosen = process.argv.slice(2);
if (process.send) await measure(chosen[0]);
else {
  ensureBrowser();
  await ensureDependencies();
  await buildWhenStale();
  const isChosen = (file) => chosen.length === 0 || chosen.some((name) => file.includes(name));
  for (const file of readdirSync(join(root, 'bench')))
    if (file.endsWith('.ts') && isChosen(file)) await run(file);
}
process.exit();
