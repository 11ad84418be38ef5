import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: ['src/**/*.test.{ts,tsx}', 'sandbox/**/*.test.ts', 'scripts/**/*.test.ts', 'e2e/**/*.test.ts'],
    environment: 'node',
    globalSetup: 'scripts/testSetup.ts',
    setupFiles: 'scripts/testing/fileSetup.ts',
    // A test of the whole program keeps several cores busy with its browser.
    maxWorkers: '60%',
    // These end only what hangs. What runs the whole program or a whole day sets its own.
    testTimeout: 60_000,
    hookTimeout: 180_000,
    expect: { poll: { timeout: 50_000 } },
  },
});
