/*
 * Checks how values survive in the browser's storage: as records with dates, as player settings
 * and as cookies when local storage is blocked. The tests write through the public functions and
 * then either read back the same way or look at the raw storage text. Storage, clock, spies and
 * the page's global variable are shared by all tests, so they are reset around each one.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { pageWindow } from '../page/page-globals';
import { getCookie, removeCookie } from './cookies';
import { PersistentStore } from './persistent-store';
import { getPreferredQuality, getPresetQuality, storePreferredQuality, storePresetQuality } from './player-settings';
import { getStoredValue, getStoredVolume, setStoredValue, THIRTY_DAYS } from './stored-values';

const NOW = 1_700_000_000_000;

beforeEach(() => {
  // Only `Date` is faked. The clock stands still at NOW, so expirations can be compared exactly.
  vi.useFakeTimers({ now: NOW, toFake: ['Date'] });
  localStorage.clear();
  sessionStorage.clear();
});

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  // A leftover preset would win over the stored quality in later tests.
  delete pageWindow.presetting_video_quality;
});

describe('stored values', () => {
  test('a record is encoded twice and expires', () => {
    setStoredValue('zv-player-volume', { volume: 50, muted: true }, THIRTY_DAYS);
    // `data` is itself JSON text inside the JSON record, hence the escaped quotes. THIRTY_DAYS is
    // in seconds, the dates are in milliseconds.
    expect(localStorage.getItem('zv-player-volume')).toBe(
      `{"data":"{\\"volume\\":50,\\"muted\\":true}","expiration":${NOW + THIRTY_DAYS * 1000},"creation":${NOW}}`,
    );
    expect(getStoredValue('zv-player-volume')).toEqual({ volume: 50, muted: true });
    vi.setSystemTime(NOW + THIRTY_DAYS * 1000 + 1);
    expect(getStoredValue('zv-player-volume')).toBeNull();
  });

  test('the session comes first; digits come back as a number, other texts as they were', () => {
    setStoredValue('key', 'lasting', 60);
    expect(getStoredValue('key')).toBe('lasting');
    // Without a lifetime the value goes to the session and leaves the lasting one alone, which
    // shows again once the session's text is damaged.
    setStoredValue('key', '12');
    expect(getStoredValue('key')).toBe(12);
    sessionStorage.setItem('key', 'damaged');
    expect(getStoredValue('key')).toBe('lasting');
  });

  test('the preset quality replaces a stored one; without a preset the stored one counts', () => {
    vi.spyOn(console, 'log').mockReturnValue();
    expect(getPreferredQuality()).toBe('auto');
    setStoredValue('zv-player-quality', 'small', 60);
    expect(getPreferredQuality()).toBe('small');
    pageWindow.presetting_video_quality = 'default';
    expect(getPreferredQuality()).toBe('auto');
    pageWindow.presetting_video_quality = 'hd1080';
    expect(getPreferredQuality()).toBe('hd1080');
    storePresetQuality();
    // "large" is not stored: while the page presets hd1080, that one is written instead.
    storePreferredQuality('large');
    expect(JSON.parse(localStorage.getItem('zv-player-quality')!)).toMatchObject({
      data: 'hd1080',
      expiration: NOW + THIRTY_DAYS * 1000,
    });
  });

  // A valid word of the page wins in any case of letters. An unknown word or an element is
  // ignored, so the address counts. "hd720p" fails because the pattern must match the whole word.
  test.each([
    { page: 'HD1080', address: 'hd720', preset: 'hd1080' },
    { page: 'Default', address: 'hd720', preset: 'auto' },
    { page: 'hd999', address: 'Highres', preset: 'highres' },
    { page: document.createElement('p'), address: 'LARGE', preset: 'large' },
    { page: undefined, address: 'hd999', preset: undefined },
    { page: undefined, address: 'hd720p', preset: undefined },
  ])('a page that says $page in a frame with vq=$address presets $preset', ({ page, address, preset }) => {
    const { href } = location;
    // The address counts only under /embed/. The parameter after `vq` shows that the value ends at
    // the next "&".
    history.replaceState(null, '', `/embed/id?autoplay=1&vq=${address}&widgetid=1`);
    pageWindow.presetting_video_quality = page;
    const result = getPresetQuality();
    // Restored before the check, so that a failure doesn't leave the changed address to later
    // tests.
    history.replaceState(null, '', href);
    expect(result).toBe(preset);
  });

  test('a stored word counts like one of the page', () => {
    for (const [stored, preferred] of [
      ['HD720', 'hd720'],
      ['hd999', 'auto'],
      ['{}', 'auto'],
    ]) {
      setStoredValue('zv-player-quality', stored, 60);
      expect(getPreferredQuality()).toBe(preferred);
    }
  });

  test('a full storage loses the key instead of keeping an old value', () => {
    setStoredValue('key', 'old', 60);
    // Only writing fails here. Removing still works, so the old value can disappear.
    vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
      throw new DOMException('', 'QuotaExceededError');
    });
    setStoredValue('key', 'new', 60);
    expect(getStoredValue('key')).toBeNull();
  });

  // Both calls must return normally, since an exception from either would fail the test.
  test('a damaged storage, which refuses every call, holds nothing up', () => {
    for (const method of ['getItem', 'setItem', 'removeItem'] as const) {
      vi.spyOn(Storage.prototype, method).mockImplementation(() => {
        throw new Error('NS_ERROR_FILE_CORRUPTED');
      });
    }
    setStoredValue('key', 'new', 60);
    expect(getStoredValue('key')).toBeNull();
  });

  // Volumes are limited to 0 to 100 and cut to whole numbers. Without a usable number the volume
  // is 100.
  test.each([
    [{ volume: 150 }, 100],
    [{ volume: -3 }, 0],
    [{ volume: '42.7' }, 42],
    [{ volume: 'loud' }, 100],
    [undefined, 100],
  ])('the volume of %j is %i', (stored, volume) => {
    setStoredValue('zv-player-volume', stored);
    expect(getStoredVolume()).toEqual({ volume, muted: false });
  });
});

describe('PersistentStore', () => {
  // `writeCookie` throws on a semicolon in a value, so this text reaches a cookie only if it is
  // escaped first.
  const requests = { 1: { text: 'a; ü€ b' } };

  test('local storage holds the value itself', () => {
    const store = new PersistentStore();
    // `asJson` makes no difference here, because it matters only for cookies.
    store.set('requests', requests, 60, true);
    expect(JSON.parse(localStorage.getItem('zv.corewire::requests')!).data).toEqual(requests);
    expect(getCookie('requests')).toBeUndefined();
  });

  test('with a blocked storage a cookie takes the value, until it is damaged', () => {
    // The spy must be in place before the store is created, because the constructor looks for
    // local storage just once.
    vi.spyOn(window, 'localStorage', 'get').mockImplementation(() => {
      throw new DOMException('', 'SecurityError');
    });
    const store = new PersistentStore();
    store.set('requests', requests, 60, true);
    expect(store.get('requests', true)).toEqual(requests);
    // biome-ignore lint/suspicious/noDocumentCookie: damages the value.
    document.cookie = `requests=%7B;path=/;domain=${location.hostname}`;
    // "%7B" is unescaped to "{", which isn't valid JSON, so `get` removes the cookie and returns
    // undefined.
    expect(store.get('requests', true)).toBeUndefined();
    expect(getCookie('requests')).toBeUndefined();
    removeCookie('requests', '/', location.hostname);
  });
});
