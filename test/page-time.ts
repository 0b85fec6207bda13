import type { Page } from 'playwright';

/** Waits by the page's own timers: whatever it had put off for less time has run by then, however busy the machine is. */
export const letPageRun = (page: Page, ms: number) =>
  page.evaluate((delay) => new Promise<void>((resolve) => setTimeout(resolve, delay)), ms);

/** From now on the page's time stands still, except where `page.clock.runFor()` lets it run. */
export async function stopPageTime(page: Page): Promise<void> {
  await page.clock.install({ time: 0 });
  await page.clock.pauseAt(1000);
}

/** Keeps a file from the page until the test calls what this answers. */
export async function holdBack(page: Page, address: string): Promise<() => void> {
  let bring = () => {};
  const isDue = new Promise<void>((resolve) => {
    bring = resolve;
  });
  await page.route(address, (route) => isDue.then(() => route.fallback()));
  return bring;
}
