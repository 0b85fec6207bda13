import type { Page } from 'playwright';

/** Waits by the page's own timers, so that all earlier ones have run, however busy the machine is. */
export const letPageRun = (page: Page, ms: number) =>
  page.evaluate((delay) => new Promise<void>((resolve) => setTimeout(resolve, delay)), ms);

/** Stops the page's clock. From then on only `page.clock.runFor()` lets time pass. */
export async function stopPageTime(page: Page): Promise<void> {
  await page.clock.install({ time: 0 });
  await page.clock.pauseAt(1000);
}

/** Keeps a file from the page until the test calls the returned function. */
export async function holdBack(page: Page, address: string): Promise<() => void> {
  let bring = () => {};
  const isDue = new Promise<void>((resolve) => {
    bring = resolve;
  });
  await page.route(address, (route) => isDue.then(() => route.fallback()));
  return bring;
}
