import type { Page } from 'playwright';

/**
 * For tests of speed and quality. On a busy machine the picture shows late, and the player measures a slow network, so
 * that it may rightly lower the quality. A fault of the player fails each time.
 */
export const busyOptions = { retry: 4 };

/**
 * Waits with a timer of the page. When it ends, all earlier timers of the page have run, too, even on a busy machine.
 */
export const letPageRun = (page: Page, ms: number) =>
  page.evaluate((delay) => new Promise<void>((resolve) => setTimeout(resolve, delay)), ms);

/** Stops the page's clock. After that, only `page.clock.runFor()` lets time pass. */
export async function stopPageTime(page: Page): Promise<void> {
  await page.clock.install({ time: 0 });
  await page.clock.pauseAt(1000);
}

/** Delays the response to a request until the test calls the returned function. */
export async function holdBack(page: Page, address: string): Promise<() => void> {
  let bring = () => {};
  const isDue = new Promise<void>((resolve) => {
    bring = resolve;
  });
  await page.route(address, (route) => isDue.then(() => route.fallback()));
  return bring;
}
