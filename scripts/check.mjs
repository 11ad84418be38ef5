// Checks types, layers, format and lint. Reports everything before it fails.
import { ensureDependencies, runTool } from './prepare.mjs';

await ensureDependencies();
const results = [
  // Shared code is checked in both worlds: with the page's types and with Node's.
  runTool('tsc', '-p', 'tsconfig.pages.json'),
  runTool('tsc', '-p', 'tsconfig.node.json'),
  runTool('tsc', '-p', 'tsconfig.tests.json'),
  runTool('biome', 'check', '--error-on-warnings'),
  runTool('node', 'scripts/checkLayers.mjs'),
];
process.exitCode = Math.max(...results);
