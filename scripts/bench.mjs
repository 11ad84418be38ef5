// Runs the measurements in bench/ and prints their results, mostly ratios against the barest way to do the same.
// What follows "npm run bench --" chooses files by name.
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { buildWhenStale } from './build.mjs';
import { ensureDependencies, root } from './prepare.mjs';

ensureDependencies();
await buildWhenStale();
const { runnerImport } = await import('vite');

const chosen = process.argv.slice(2);
const files = readdirSync(join(root, 'bench')).filter(
  (file) => file.endsWith('.ts') && (chosen.length === 0 || chosen.some((name) => file.includes(name))),
);

const print = ({ name, value, unit, atMost, atLeast }) => {
  const figure = value.toLocaleString('en', { maximumFractionDigits: unit === 'x' ? 2 : 1 });
  const aim = atMost === undefined ? atLeast && `at least ${atLeast}` : `at most ${atMost}`;
  const isMet = value <= (atMost ?? Infinity) && value >= (atLeast ?? -Infinity);
  const line = `${name.padEnd(72)}${figure.padStart(9)} ${unit.padEnd(4)}${(aim ?? '').padEnd(15)}`;
  process.stdout.write(`${isMet ? line.trimEnd() : `${line}MISSED`}\n`);
};

// What the measured code says on its way would stand between the figures.
for (const level of ['log', 'info', 'debug', 'warn', 'error']) console[level] = () => {};

for (const file of files) {
  const { module } = await runnerImport(join(root, 'bench', file), { configFile: false, logLevel: 'error' });
  for (const measure of Object.values(module)) for (const figure of await measure()) print(figure);
}
process.exit();
