import { availableParallelism } from 'node:os';
import { playwright } from '@vitest/browser-playwright';
import { defineConfig, type Plugin } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';
import { findChromium } from './tools/set-up.mjs';

const isWatching = !process.argv.includes('run');

/** Vitest begins with the files that took longest or, in a new copy, with the largest. This small one waits for a break. */
class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const isSlow = ({ moduleId }: TestSpecification) => Number(moduleId.endsWith('/live-ads.test.ts'));
    return (await super.sort(files)).sort((a, b) => isSlow(b) - isSlow(a));
  }
}

/** Answers "/run?code" with a script of that code: the player takes scripts only from the web. */
const scriptServer: Plugin = {
  name: 'scripts-of-tests',
  configureServer({ middlewares }) {
    middlewares.use('/run', ({ url = '' }, response) => {
      response.setHeader('Content-Type', 'text/javascript');
      response.end(decodeURIComponent(url.replace(/^.*?\?/, '')));
    });
  },
};

export default defineConfig({
  test: {
    sequence: { sequencer: LongestFirst },
    projects: [
      {
        // Each file of them loads hundreds of modules, which the browser may keep while nobody changes them.
        server: isWatching ? {} : { headers: { 'Cache-Control': 'max-age=3600' } },
        plugins: [scriptServer],
        // Unit tests stand beside their code and run in a real browser.
        test: {
          name: 'unit',
          include: ['src/**/*.test.ts'],
          setupFiles: ['test/unit-setup.ts'],
          // They take milliseconds, except on a busy machine.
          testTimeout: 60_000,
          // A busy machine can still lose an event of the browser for half a minute. Faults fail twice.
          retry: 1,
          expect: { poll: { timeout: 30_000 } },
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            // Lets tests call the browser's garbage collection, as `gc()`.
            provider: playwright({
              launchOptions: { executablePath: findChromium(), args: ['--js-flags=--expose-gc'] },
            }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
      {
        // These drive the local service, the build and whole pages from outside.
        test: {
          name: 'whole',
          include: ['{test,service,simulation,tools}/**/*.test.ts'],
          globalSetup: 'test/build-once.ts',
          // As in `npm run simulate`: optimizing costs more than simulated visits gain by it. So V8 optimizes later, and
          // inlines only tiny functions.
          execArgv: ['--max-inlined-bytecode-size=30', '--interrupt-budget=200000'],
          // They wait for events; only a fault takes so long.
          testTimeout: 180_000,
          hookTimeout: 180_000,
          expect: { poll: { timeout: 30_000 } },
          // Each test plays video in a page of its own: too many at once starve each other.
          maxConcurrency: 3,
          // A busy machine can still stop a page for seconds. The report names who needed a second go; faults fail twice.
          retry: 1,
          maxWorkers: availableParallelism(),
          // Unit tests would only slow them down.
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
