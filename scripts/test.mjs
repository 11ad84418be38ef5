// Installs and builds what the tests need, then runs them. What follows "npm test --" goes to the test runner.
import { buildWhenStale } from './build.mjs';
import { ensureDependencies, runTool } from './prepare.mjs';

ensureDependencies();
await buildWhenStale();
process.exitCode = runTool('vitest', 'run', ...process.argv.slice(2));
