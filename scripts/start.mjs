// Installs and builds what is missing, then opens the program.
import { ensureBrowser } from './browser.mjs';
import { buildWhenStale } from './build.mjs';
import { ensureDependencies } from './prepare.mjs';

// This hides the arguments, which every user of the machine can list: a link holds an account's token.
if (process.argv.some((value) => value.startsWith('pavona:'))) process.title = 'Pavona';

const hasScreen = process.platform !== 'linux' || process.env.DISPLAY || process.env.WAYLAND_DISPLAY;
const browser = hasScreen ? ensureBrowser() : undefined;
await ensureDependencies();
await buildWhenStale();
const { launch } = await import('../dist/launch.js');
await launch(browser);
