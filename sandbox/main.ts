import { demoUsers } from './demo';
import { type SandboxOptions, startSandbox } from './index';
import { isTradingTime } from './market/market';

/**
 * The sandbox as a program of its own. It writes one JSON record a line: first {url, settings, users, clock},
 * then {clock} whenever its clock is set and {mail} for every mail to a user. SIGTERM or the end of its input
 * ends it.
 *
 * Its only argument is the JSON text of `SandboxOptions`.
 */
const options: SandboxOptions = process.argv[2] ? JSON.parse(process.argv[2]) : {};
const write = (record: unknown) => process.stdout.write(`${JSON.stringify(record)}\n`);

const sandbox = await startSandbox({
  tickEvery: 250,
  time: tradingTime(),
  onMail: (mail) => write({ mail }),
  ...options,
});
sandbox.clock.on('change', (clock) => write({ clock }));
write({ url: sandbox.url, settings: sandbox.settings, users: demoUsers, clock: sandbox.clock.reading() });

const end = async () => {
  await sandbox.stop();
  process.exit(0);
};
process.on('SIGTERM', end);
process.on('SIGINT', end);
process.stdin.on('end', end).resume();

/** Now while a good part of the trading day is left, else ten o'clock of the next one. */
function tradingTime(): number {
  const time = new Date();
  const isLate = time.getHours() >= 15;
  if (isTradingTime(time) && !isLate) return time.getTime();
  if (isLate) time.setDate(time.getDate() + 1);
  time.setHours(10, 0, 0, 0);
  while (!isTradingTime(time)) time.setDate(time.getDate() + 1);
  return time.getTime();
}
