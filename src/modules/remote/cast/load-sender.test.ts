import { afterEach, expect, test, vi } from 'vitest';
import { setPageGlobal } from '../../../base/page/page-globals';
import { castExtensionIds, castStaticUrl } from '../../../base/page/service-settings';
import { loadCastSender } from './load-sender';

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  setPageGlobal('brisa', undefined);
  setPageGlobal('__bsWebHost', undefined);
});

const phone = 'Mozilla/5.0 (Linux; Android 14) AppleWebKit/537.36 Chrome/120.0.0.0 Mobile Safari/537.36';
const desktop = 'Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 Chrome/120.0.0.0 Safari/537.36';
const ios = 'Mozilla/5.0 (iPhone; CPU iPhone OS 17_0 like Mac OS X) AppleWebKit/605.1 CriOS/120.0 Mobile Safari/604.1';
const missing = [false, 'No cast extension found'];
const framework = `${castStaticUrl}/cast/sender/cast_library.js`;
const drubble = `${castStaticUrl}/mirvel/drubble`;

/** Loads the library in a network that loses every script. */
async function load(userAgent: string, scriptUrl = '', globals: Record<string, unknown> = {}) {
  for (const name of Object.keys(globals)) setPageGlobal(name, globals[name]);
  vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue(userAgent);
  const scripts: string[] = [];
  vi.spyOn(document.head, 'append').mockImplementation((script) => {
    scripts.push((script as HTMLScriptElement).src);
    setTimeout(() => (script as HTMLScriptElement).onerror!(''));
  });
  const report = await new Promise((resolve) => loadCastSender((...args) => resolve(args), false, scriptUrl));
  return [scripts, report];
}

test('each browser has its own places for the library; a lost one is reported', async () => {
  expect(await load(phone)).toEqual([[`${drubble}/120/cast_sender.js`, `${drubble}/cast_sender.js`], missing]);
  expect(await load(desktop)).toEqual([[], missing]);
  expect(await load(ios)).toEqual([[], missing]);
  const [scripts] = await load(desktop, 'remote.js?loadGamesKit=1', { brisa: {} });
  expect(scripts).toEqual(castExtensionIds.map((id) => `brisa-extension://${id}/cast_game_sender.js`));
});

test('a setup script that never comes is reported, too', () => {
  vi.useFakeTimers();
  vi.spyOn(document.head, 'insertBefore').mockImplementation((script) => script);
  const report = vi.fn();
  loadCastSender(report, true);
  vi.advanceTimersByTime(60_000);
  expect(report.mock.calls).toEqual([missing]);
});

test('with the framework both scripts have to report', async () => {
  const [scripts, report] = await load(phone, 'remote.js?a=1&loadCastFramework');
  expect([scripts, report]).toEqual([
    [framework, `${drubble}/120/cast_sender.js`, `${drubble}/cast_sender.js`],
    [true],
  ]);
});
