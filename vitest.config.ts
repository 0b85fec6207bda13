import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';
import { findChromium } from './tools/set-up.mjs';

export default defineConfig({
  test: {
    projects: [
      {
        // Unit tests stand beside their code and run in a real browser.
        test: {
          name: 'unit',
          include: ['src/**/*.test.ts'],
          setupFiles: ['test/unit-setup.ts'],
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions: { executablePath: findChromium() } }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
      {
        // These drive the local service, the build and whole pages from outside.
        test: {
          name: 'whole',
          include: ['{test,service,tools}/**/*.test.ts'],
          // They wait for events; only a fault takes so long.
          testTimeout: 180_000,
          hookTimeout: 180_000,
          expect: { poll: { timeout: 30_000 } },
          // Each test plays video in a page of its own: too many at once starve each other.
          maxConcurrency: 3,
          // A busy machine can still stop a page for seconds. The report names who needed a second go; faults fail twice.
          retry: 1,
          // The others would only slow them down.
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
