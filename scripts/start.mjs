// Installs and builds what is missing, then opens the program.
import { buildWhenStale } from './build.mjs';
import { ensureDependencies } from './prepare.mjs';

ensureDependencies();
await buildWhenStale();
await import('../dist/launch.js');
