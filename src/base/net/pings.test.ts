/*
 * Checks pings, the script loader and page navigation through their effects on the document, the
 * cookies and the browser's functions. Many tests wait for a promise that only the callback
 * resolves, so a lost callback shows as a timeout. Spies are restored after each test, but
 * elements stay in the document unless a test removes them.
 */
import { afterEach, describe, expect, test, vi } from 'vitest';
import { setConfigValues } from '../page/config-registry';
import { navigateTo, openWindow, storeSessionTempData } from '../page/page-navigation';
import { hashString } from '../values/string-hash';
import { sendBeaconPing, sendPing } from './pings';
import { getScriptId, loadScriptOnce, unloadScript } from './script-loader';

const PIXEL = 'data:image/gif;base64,R0lGODlhAQABAAAAACwAAAAAAQABAAA=';

afterEach(() => vi.restoreAllMocks());

describe('pings', () => {
  test('a failed image and a refused beacon both end with the callback', async () => {
    // This address holds no image data, so the image fails to load.
    await new Promise<unknown>((resolve) => sendPing('data:,', resolve));
    // False is the browser's sign that it hasn't queued the beacon.
    vi.spyOn(navigator, 'sendBeacon').mockReturnValue(false);
    await new Promise<unknown>((resolve) => sendBeaconPing(PIXEL, resolve));
  });

  test('where only images are allowed, an address that comes again still ends with the callback', async () => {
    const ping = () => new Promise<unknown>((resolve) => sendPing(PIXEL, resolve));
    // Rejects as a browser does when the page's policy forbids the connection. The callback must
    // therefore come without a successful fetch.
    const fetch = vi.spyOn(window, 'fetch').mockRejectedValue(new TypeError('Refused'));
    await ping();
    await ping();
    expect(fetch).toHaveBeenCalled();
  });

  test('a frame ping asks for its address from a hidden document; a script address is dropped', () => {
    sendPing('javascript:parent.hacked=1', undefined, true);
    expect(document.querySelector('iframe')).toBeNull();
    // Put into markup unescaped, the quote and bracket would end the attribute and start a script.
    // The comparison below shows that the address arrives whole.
    const url = '/ping?a="><script>';
    sendPing(url, undefined, true);
    const frame = document.querySelector('iframe')!;
    expect(frame.style.display).toBe('none');
    expect(frame.contentDocument!.images[0].getAttribute('src')).toBe(url);
    frame.remove();
  });
});

describe('script loader', () => {
  test('one element serves all callers, before and after it has loaded', async () => {
    // The script counts its own runs. "%2b" stands for a plus sign, which may be read as a space
    // if it is written plainly in a query.
    const url = '/run?window.loads=(window.loads||0)%2b1';
    const loaded = () => new Promise<void>((resolve) => loadScriptOnce(url, resolve));
    // Two callers ask before the script has loaded and one asks afterwards, yet it runs once.
    await Promise.all([loaded(), loaded()]);
    await loaded();
    expect(Reflect.get(window, 'loads')).toBe(1);
    // Lets timers that are already due finish before the script is unloaded and requested again.
    await new Promise((resolve) => setTimeout(resolve));
    unloadScript(url);
    await loaded();
    expect(Reflect.get(window, 'loads')).toBe(2);
  });

  test('the scheme makes no difference', () => {
    expect(getScriptId('http://a.example/b')).toBe(getScriptId('https://a.example/b'));
  });
});

describe('page navigation', () => {
  // Records what is written without storing it, so no cookie is left for other tests.
  const watchCookies = () => vi.spyOn(document, 'cookie', 'set').mockReturnValue();

  test('temp data goes to own pages only, clicks with the screen they happened on', () => {
    const setCookie = watchCookies();
    setConfigValues('client-screen-nonce', 'N');
    storeSessionTempData('https://other.example/watch', { a: 1 });
    expect(setCookie).not.toHaveBeenCalled();
    expect(navigateTo('/watch?v=1#t', { ved: 'x' }, true)).toBe(false);
    // The name comes from the address without its fragment "#t", hashed and written in base 36.
    const name = `ST-${hashString('/watch?v=1').toString(36)}`;
    expect(setCookie).toHaveBeenCalledExactlyOnceWith(`${name}=ved=x&csn=N;path=/;domain=zuvio.com;max-age=5`);
  });

  test('a script address is opened as an inert one, the same address in the same window', () => {
    const open = vi.spyOn(window, 'open').mockReturnValue(null);
    // Browsers drop tabs from addresses, so this one would still run as a script. A plain
    // comparison with "javascript:" would miss it.
    openWindow('java\tscript:alert(1)');
    openWindow('/help');
    openWindow('/help');
    expect(open.mock.calls[0][0]).toBe('about:invalid#zv');
    // Compares all arguments, including the window's name, so the second call reuses the first
    // one's window.
    expect(open.mock.calls[1]).toEqual(open.mock.calls[2]);
  });

  test('the page of another host gets no access to the player’s window', () => {
    const open = vi.spyOn(window, 'open').mockReturnValue(null);
    // The second address is on the page's own host but names another host in its query, so it is
    // treated like the first.
    for (const url of ['https://other.example/', '/redirect?q=https://other.example/', '/help']) openWindow(url);
    expect(open.mock.calls.map(([, , features]) => features)).toEqual(['noopener', 'noopener', '']);
  });
});
