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

const print = (name, result) => {
  if (typeof result === 'number') console.log(`${name.padEnd(60)}${result.toFixed(2).padStart(12)}`);
  else for (const [part, value] of Object.entries(result)) print(`${name}, ${part}`, value);
};

for (const file of files) {
  const { module } = await runnerImport(join(root, 'bench', file), { configFile: false, logLevel: 'error' });
  for (const [name, measure] of Object.entries(module)) {
    if (typeof measure === 'function') print(name, await measure());
  }
}
process.exit();
