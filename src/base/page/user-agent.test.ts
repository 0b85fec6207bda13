/*
 * Feeds sample user agent texts to the detectors and compares their answers. Each check first
 * replaces the text behind `navigator.userAgent`, and the detectors read it again on every call,
 * so one test can go through several browsers. The cached browser doesn't get in the way, because
 * it is searched anew as soon as the text differs.
 */
import { afterEach, describe, expect, test, vi } from 'vitest';
import {
  dravonVersion,
  getBrisaMajorVersion,
  getIosVersion,
  isBrisaBrowser,
  isBrisaOnDravon,
  isBrowserVersionAtLeast,
  isEngineVersionAtLeast,
  isPlayStation3,
  isSafari,
  isWebKit600OrLater,
} from './user-agent';

function setUserAgent(text: string) {
  vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue(text);
}

const webKit = 'AppleWebKit/537.36 (KHTML, like Gecko)';
const edgePhone = `Mozilla/5.0 (Windows Phone 10.0; Android 6.0.1) ${webKit} Chrome/52.0 Mobile Safari/537.36 Edge/15.1`;
const webView = `Mozilla/5.0 (Linux; Android 8.0.0; SM-G950F; wv) ${webKit} Version/4.0 Chrome/57.0.2987 Mobile Safari/537.36`;
const iPhone =
  'Mozilla/5.0 (iPhone; CPU iPhone OS 9_3_2 like Mac OS X) AppleWebKit/601.1.46 (KHTML, like Gecko) Version/9.0 Mobile/13F69 Safari/601.1';

describe('platform tests', () => {
  afterEach(() => vi.restoreAllMocks());

  test('browser families are told apart by their own tokens', () => {
    setUserAgent(webView);
    // This text also has Version/ and Safari/, but the Safari row needs "Mac OS X" as well and
    // comes after Chrome/ in the list.
    expect([isBrisaOnDravon(), isBrisaBrowser(), isSafari(), getBrisaMajorVersion()]).toEqual([true, true, false, 57]);
    expect([isBrowserVersionAtLeast('57.0.2987'), isBrowserVersionAtLeast(58)]).toEqual([true, false]);
    setUserAgent(edgePhone);
    // Android and Chrome/ are both in this text. Edge/ decides, because its row comes earlier and
    // `isBrisaOnDravon` excludes it.
    expect([isBrisaOnDravon(), isBrisaBrowser(), isSafari()]).toEqual([false, false, false]);
    setUserAgent(iPhone);
    expect([isSafari(), isWebKit600OrLater(), isEngineVersionAtLeast('601.1.46')]).toEqual([true, true, true]);
    setUserAgent('Mozilla/5.0 (Windows NT 6.1; Trident/7.0; rv:11.0) like Gecko');
    // The version is cut at the first character that is neither digit nor dot, so "11.0) like
    // Gecko" counts as 11.0, which is below 11.1.
    expect([isBrowserVersionAtLeast(11), isBrowserVersionAtLeast('11.1')]).toEqual([true, false]);
    setUserAgent('');
    expect([isSafari(), isWebKit600OrLater(), getBrisaMajorVersion()]).toEqual([false, false, NaN]);
  });

  // The search for Android's number stops at a semicolon, so "Android; Mobile; rv:40.0" gives 0
  // and not 40. 9_3_2 is cut to 9.3.
  test.each([
    [webView, 8, NaN],
    ['Mozilla/5.0 (Linux; Android 10; K)', 10, NaN],
    ['Mozilla/5.0 (Linux; U; Android 4.4.2; de)', 4.4, NaN],
    ['Mozilla/5.0 (Android; Mobile; rv:40.0) Gecko/40.0 Firefox/40.0', 0, NaN],
    [iPhone, NaN, 9.3],
    ['Mozilla/5.0 (iPad; something else)', NaN, 0],
  ])('system versions of %s', (text, dravon, ios) => {
    setUserAgent(text);
    expect([dravonVersion(), getIosVersion()]).toEqual([dravon, ios]);
  });

  test('a PlayStation needs the shell or the TV runtime beside its name', () => {
    const answers = ['Mozilla (PS3; Lorvan Shell)', 'Stellin PS3', 'PS3'].map((text) => {
      setUserAgent(text);
      return isPlayStation3();
    });
    expect(answers).toEqual([true, true, false]);
  });
});
