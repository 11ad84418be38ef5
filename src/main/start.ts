import { type ClockReading, followClock } from '../model/clock';
import { applyDeploymentSettings, type DeploymentSettings } from '../model/deployment';
import { startDesktop, startPageServer } from '../shell/platform/main';

/** The first message to the main process, which does nothing before it comes. */
export interface ProgramStart {
  settings: DeploymentSettings;
  /** The clock to follow, when it is not the system's. Later messages hold only its new readings. */
  clock?: ClockReading;
  /** Holds package.json and the built program. */
  programFolder: string;
  /** The browser to open windows with. */
  browser: string;
  /** Without a screen, for tests. */
  headless?: boolean;
  /** Lets a test drive the windows from outside, over this port; 0 takes a free one. */
  debuggingPort?: number;
  /** A link that the program was started with. */
  link?: string;
}

const start = async (options: ProgramStart) => {
  const { settings, clock, programFolder, browser, headless = false, debuggingPort, link } = options;
  // Without a listener, a signal would end this process and leave the browser running.
  let quit = (): void => process.exit();
  for (const event of ['SIGINT', 'SIGTERM', 'SIGHUP', 'disconnect']) process.on(event, () => quit());

  // Stop losses, rules and timed orders follow the time of day in India, wherever the computer is.
  process.env.TZ = 'Asia/Kolkata';
  applyDeploymentSettings(settings);
  followClock(clock);
  const pageServer = await startPageServer({ programFolder, settings, clock });
  const platform = startDesktop({
    programFolder,
    browser,
    pageServer,
    developmentServer: process.env.PAVONA_DEV_SERVER,
    headless,
    debuggingPort,
    link,
    exit: process.exit,
  });
  quit = platform.quit;

  process.on('message', ({ clock }: { clock: ClockReading }) => {
    followClock(clock);
    pageServer.followClock(clock);
  });
  // The browser starts while the rest of the program is read.
  const { runProgram } = await import('./lifecycle');
  await runProgram(platform);
};

process.on('uncaughtException', (error) => console.error('Uncaught Exception:', error));
process.on('unhandledRejection', (reason) => console.error('Unhandled Rejection:', reason));
process.once('message', (options: ProgramStart) => {
  start(options).catch((error) => {
    console.error('Pavona could not start:', error instanceof Error ? error.message : error);
    process.exit(1);
  });
});
