import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: ['src/**/*.test.{ts,tsx}', 'sandbox/**/*.test.ts', 'scripts/**/*.test.ts', 'e2e/**/*.test.ts'],
    environment: 'node',
    globalSetup: 'scripts/testSetup.ts',
    setupFiles: 'scripts/testing/fileSetup.ts',
    // A test of the whole program keeps several cores busy with its browser.
    maxWorkers: '50%',
    // These end only what hangs.
    testTimeout: 600_000,
    hookTimeout: 180_000,
    expect: { poll: { timeout: 60_000 } },
  },
});
