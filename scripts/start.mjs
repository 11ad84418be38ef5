// Installs and builds what is missing, then opens the program.
import { buildWhenStale } from './build.mjs';
import { ensureDependencies } from './prepare.mjs';

// A link holds an account's token, and every user of the machine can list a program's arguments.
if (process.argv.some((value) => value.startsWith('pavona:'))) process.title = 'Pavona';

ensureDependencies();
await buildWhenStale();
await import('../dist/launch.js');
