import type { Page } from 'playwright';

/** Waits by the page's own timers: whatever it had put off for less time has run by then, however busy the machine is. */
export const letPageRun = (page: Page, ms: number) =>
  page.evaluate((delay) => new Promise<void>((resolve) => setTimeout(resolve, delay)), ms);
