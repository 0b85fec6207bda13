import { type Browser, chromium } from 'playwright';
import { findChromium } from '../tools/set-up.mjs';

/**
 * Time limit for each action of a test, in milliseconds. It is high, because a busy machine isn't a fault of the
 * player.
 */
const patience = 90_000;

/** With this argument, Chromium lets videos start without a click. */
export const autoplay = '--autoplay-policy=no-user-gesture-required';

export async function launchBrowser(args: string[] = [autoplay]): Promise<Browser> {
  const browser = await chromium.launch({ executablePath: findChromium(), args });
  const newContext = browser.newContext.bind(browser);
  // Sets the time limit of each new page. `browser.newPage` calls this method, too.
  browser.newContext = async (options) => {
    const context = await newContext(options);
    context.setDefaultTimeout(patience);
    return context;
  };
  return browser;
}
