import { availableParallelism } from 'node:os';
import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';

// As in the program.
process.env.TZ = 'Asia/Kolkata';

/**
 * Where no earlier run has left its times, the largest files would come first. Those that play whole days are short and
 * take minutes: begun last, one of them would keep everybody waiting.
 */
class DaysFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]) {
    const playsDays = ({ moduleId }: TestSpecification) => /\/src\/rules\/\w+\.test/.test(moduleId);
    const sorted = await super.sort(files);
    return [...sorted.filter(playsDays), ...sorted.filter((file) => !playsDays(file))];
  }
}

export default defineConfig({
  test: {
    include: ['src/**/*.test.{ts,tsx}', 'sandbox/**/*.test.ts', 'scripts/**/*.test.ts', 'e2e/**/*.test.ts'],
    environment: 'node',
    globalSetup: 'scripts/testSetup.ts',
    setupFiles: ['scripts/testing/threadHome.ts', 'scripts/testing/fileSetup.ts'],
    // They start and load in a quarter less of the processor than processes.
    pool: 'threads',
    sequence: { sequencer: DaysFirst },
    // Many tests wait for a real clock, and leave their core to others: on two cores for almost half of the time.
    maxWorkers: Math.max(4, Math.floor(availableParallelism() * 0.9)),
    // These end only what hangs. What runs the whole program or a whole day sets its own.
    testTimeout: 120_000,
    hookTimeout: 180_000,
    expect: { poll: { timeout: 50_000 } },
    // Only what fails is to be read: no logs of passing tests, and no list of those that play a few seconds.
    silent: 'passed-only',
    slowTestThreshold: 10_000,
  },
});
