// Installs and builds what the tests need, then runs them. What follows "npm test --" goes to the test runner.
import { ensureBrowser } from './browser.mjs';
import { buildWhenStale } from './build.mjs';
import { ensureDependencies, runTool } from './prepare.mjs';

ensureBrowser();
await ensureDependencies();
await buildWhenStale();
process.exitCode = runTool('vitest', 'run', ...process.argv.slice(2));
