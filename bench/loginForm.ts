import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import puppeteer, { type Page } from 'puppeteer-core';
import { connect, findPage } from '../e2e/harness';
import { startSandbox } from '../sandbox';
import { startProgram } from '../scripts/program';
import { type Figure, median } from './testing/figure';

const ROUNDS = 7;

const STATIC_FORM = `data:text/html,<form><input type=email><input type=password><button>Sign In</button></form>`;

/**
 * Time from the launch of the program until its login form takes the first letter, over that of the bare browser
 * engine with a static form.
 */
export const loginForm = async (): Promise<Figure[]> => {
  const sandbox = await startSandbox();
  const programFolder = join(import.meta.dirname, '..');
  const browser = process.env.PAVONA_BROWSER!;

  const ours = async (folder: string): Promise<() => Promise<unknown>> => {
    const program = startProgram(
      {
        settings: sandbox.settings,
        clock: sandbox.clock.reading(),
        programFolder,
        browser,
        headless: true,
        debuggingPort: 0,
      },
      { ...process.env, PAVONA_USER_DATA: folder },
    );
    const engine = await connect(join(folder, `instance-${program.process.pid}`));
    await isUsable(await findPage(engine, 'index'));
    return async () => {
      const ended = once(program.process, 'exit');
      program.process.kill();
      await ended;
    };
  };

  const bare = async (folder: string) => {
    const engine = await puppeteer.launch({
      executablePath: browser,
      userDataDir: folder,
      args: [`--app=${STATIC_FORM}`, ...(process.getuid?.() === 0 ? ['--no-sandbox'] : [])],
    });
    await isUsable((await engine.pages())[0]!);
    return () => engine.close();
  };

  const ratios: number[] = [];
  for (let round = 0; round < ROUNDS; round++) ratios.push((await timeOf(ours)) / (await timeOf(bare)));
  await sandbox.stop();
  return [
    { name: 'From launch to login form, over a static form', value: median(ratios), unit: 'x', atMost: 2 },
  ];
};

/** A field is there, and nothing lies on it. */
const isUsable = (page: Page) =>
  page.waitForFunction(
    () => {
      const field = document.querySelector('input');
      const { x = 0, y = 0 } = field?.getBoundingClientRect() ?? {};
      return field && document.elementFromPoint(x + 5, y + 5) === field;
    },
    { polling: 'raf' },
  );

const timeOf = async (open: (folder: string) => Promise<() => Promise<unknown>>): Promise<number> => {
  const folder = mkdtempSync(join(tmpdir(), 'pavona-bench-'));
  const start = performance.now();
  const close = await open(folder);
  const time = performance.now() - start;
  await close();
  rmSync(folder, { recursive: true, force: true });
  return time;
};
