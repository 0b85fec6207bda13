/*
 * Checks how `PlayerConfig` turns raw page arguments and the browser's user agent into settings,
 * addresses and limits. Each case builds its own config, because most settings are computed once
 * during construction and can't be changed afterwards. Whatever a case depends on, arguments or a
 * mocked user agent, must therefore be in place before `new PlayerConfig`. Many cases pair an
 * accepted value with a refused one, so that loosening a trust check makes a test fail.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { PlayerConfig } from './player-config';

// Without this, the user agent mocked in the device table would carry over into later cases.
afterEach(() => vi.restoreAllMocks());

/**
 * Matches `trustedEmbedderPattern`, while `anyPage` doesn't. Rows that use either one also pass
 * `is_embed`, because `loaderUrl` is read from the arguments only then.
 */
const partnerPage = 'https://www.zuvio.com/watch';
const anyPage = 'https://blog.example/post';

// Some results come from rules that work together. Native controls give `controlsMode` '3', which
// fixes the annotations policy at 3 and turns captions policy 2 into 3. In the row of broken
// values, `ismb: 'x'` gives NaN, which is falsy, so the bandwidth policy keeps its default rate.
test.each([
  ['no arguments', {}, { pageType: 'detailpage', playerStyle: null, embedUrl: '', captionsLoadPolicy: 2 }],
  ['an ad unit in a page', { el: 'adunit', is_embed: '1' }, { pageType: 'embedded' }],
  ['an untrusted page', { el: 'lorvan', is_embed: '1', loaderUrl: anyPage }, { pageType: 'embedded' }],
  ['a trusted page', { el: 'lorvan', is_embed: '1', loaderUrl: partnerPage }, { pageType: 'lorvan' }],
  [
    'an unknown type from a trusted page',
    { el: 'x', is_embed: '1', loaderUrl: partnerPage },
    { pageType: 'detailpage' },
  ],
  [
    'a house style from any page',
    { ps: 'norbix-mail', is_embed: '1', loaderUrl: anyPage },
    { playerStyle: null, isHouseBrandPlayer: false, statsNamespace: 'zv' },
  ],
  [
    'a house style from a trusted page',
    { ps: 'norbix-mail', is_embed: '1', loaderUrl: partnerPage },
    { playerStyle: 'norbix-mail', hidesServiceLinks: true, showInfo: false, showRelatedVideos: false },
  ],
  [
    'a host that only looks trusted',
    { is_embed: '1', loaderUrl: 'https://zuvio.com.evil.example/' },
    { isTrustedEmbedder: false },
  ],
  [
    'native controls',
    { use_native_controls: '1', cc_load_policy: '2' },
    { controlsMode: '3', usesMediaVolume: true, annotationsLoadPolicy: 3, captionsLoadPolicy: 3, modestBranding: true },
  ],
  ['hidden controls', { controls: '0', use_native_controls: '1' }, { controlsMode: '0', storeUserVolume: false }],
  ['watch later from any page', { is_embed: '1', loaderUrl: anyPage, showwatchlater: '0' }, { showWatchLater: true }],
  ['a size', { video_container_override: '640x360' }, { videoContainerSize: { width: 640, height: 360 } }],
  ['no size', { video_container_override: '640x0' }, { videoContainerSize: null }],
  [
    'broken values',
    { fflags: 'a=%E0%A4%A&b=true', fexp: 5, ismb: 'x', user_display_image: 'https://evil.example/a.png', color: {} },
    { userDisplayImage: '', color: 'red', initialBitrateHint: Number.NaN },
  ],
])('%s', (_name, args, expected) => {
  // Compares only the fields that a row names, so a row can leave out settings that it isn't
  // about.
  expect(new PlayerConfig(args)).toMatchObject(expected);
});

test('a malformed flag is lost alone; only "true" turns one on', () => {
  // `%E0%A4%A` ends in an incomplete escape, which `decodeURIComponent` rejects by throwing. The
  // flags before it must survive.
  const { experiments } = new PlayerConfig({ fexp: '1,9414740', fflags: 'a=true&b=0.25&c=1&d=%E0%A4%A' });
  expect(['a', 'b', 'c', 'd'].map((name) => experiments.isEnabled(name))).toEqual([true, false, false, false]);
  // 'true' isn't a number, so `a` reads as 0, and a flag that was never given reads as an empty
  // string.
  expect([experiments.getNumber('a'), experiments.getNumber('b'), experiments.getString('x')]).toEqual([0, 0.25, '']);
  expect(experiments.hasVisitorHeaderExperiment).toBe(true);
});

test('statistics go to the host that the arguments allow', () => {
  const hostFor = (args: Record<string, string>) => new PlayerConfig(args).statsHost;
  const base = 'https://www.zuvio.com:8443/';
  expect(hostFor({ vss_host: 'own.zuvio.com' })).toBe('own.zuvio.com');
  // The flag replaces only the default host, so no `vss_host` is passed here. The port must be
  // kept.
  expect(hostFor({ BASE_ZV_URL: base, fflags: 'www_for_videostats=true' })).toBe('www.zuvio.com:8443');
  // A foreign base address is dropped, so it can't redirect the statistics.
  expect(hostFor({ BASE_ZV_URL: 'https://evil.example/', fflags: 'www_for_videostats=true' })).toBe('www.zuvio.com');
});

test('addresses of videos', () => {
  const config = new PlayerConfig({ BASE_ZV_URL: 'https://www.zuvio.com/' });
  // Watch addresses take the protocol of the page that runs the test, whereas short links and
  // `/fire` have a fixed one.
  const watch = `${config.protocol}://www.zuvio.com/watch`;
  expect(config.getVideoUrl('abc')).toBe(`${watch}?v=abc`);
  // The order of parameters matters in this comparison: `v` is added last.
  expect(config.getVideoUrl('abc', 'PL1', 30, false, true)).toBe(`${watch}?list=PL1&time_continue=30&v=abc`);
  expect(config.getVideoUrl('abc', null, 30, true)).toBe('https://go.zuvio.com/abc?t=30');
  // Unescaped, the slash and question mark would turn the id into a longer path and a query.
  expect(config.getVideoUrl('a/b?c', null, null, true)).toBe('https://go.zuvio.com/a%2Fb%3Fc');
  // A list without a video id has no short link, so the request for one is ignored and `v` is left
  // out.
  expect(config.getVideoUrl('', 'PL1', null, true)).toBe(`${watch}?list=PL1`);
  expect(new PlayerConfig({ c: 'WEB_NUBREL' }).getVideoUrl('abc')).toBe('https://www.zuvio.com/fire?v=abc');
});

test('the avatar comes in the size of the menu', () => {
  // The image needs a trusted host, or `applyVideoArgs` would clear it. The split leaves just the
  // path to compare.
  const avatarOf = (path: string) =>
    new PlayerConfig({ user_display_image: `https://www.zuvio.com/${path}` }).getUserAvatarUrl().split('.com/')[1];
  expect(avatarOf('a/b/c/d/photo.jpg')).toBe('a/b/c/d/s20-c/photo.jpg');
  // An existing size segment is extended instead of getting a second one beside it.
  expect(avatarOf('a/b/c/d/s9/photo.jpg')).toBe('a/b/c/d/s9-s20-c/photo.jpg');
  expect(avatarOf('photo.jpg')).toBe('photo.jpg');
});

const webKit = 'AppleWebKit/537.36 (KHTML, like Gecko)';
const iPhone = 'Mozilla/5.0 (iPhone; CPU iPhone OS 17_5_1 like Mac OS X) AppleWebKit/605.1.15 (KHTML, like Gecko)';
const androidPhone = `Mozilla/5.0 (Linux; Android 14; Pixel 8; wv) ${webKit} Version/4.0 Chrome/126.0 Mobile Safari/537.36`;
const oldAndroidPhone =
  'Mozilla/5.0 (Linux; U; Android 2.3.4; en-us) AppleWebKit/533.1 Version/4.0 Mobile Safari/533.1';
const desktop = `Mozilla/5.0 (X11; Linux x86_64) ${webKit} Chrome/69.0.3497.100 Safari/537.36`;

// The last two columns are the expected `controlsMode` and spherical support. The mobile site's
// argument gives '3' on the newer Android phone but not on the one with 2.3.4.
test.each([
  ['iPhone', iPhone, {}, '3', false],
  ['iPhone that plays inline', iPhone, { playsinline: '1' }, '1', false],
  ['Android phone', androidPhone, {}, '1', false],
  ['Android phone on the mobile site', androidPhone, { is_html5_mobile_device: '1' }, '3', false],
  ['old Android phone on the mobile site', oldAndroidPhone, { is_html5_mobile_device: '1' }, '1', false],
  ['desktop', desktop, {}, '1', true],
])('on an %s', (_name, userAgent, args, controlsMode, isSphericalSupported) => {
  // Must come before the constructor, which already chooses `controlsMode`.
  vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue(userAgent);
  const config = new PlayerConfig(args);
  expect([config.controlsMode, config.isSphericalSupported()]).toEqual([controlsMode, isSphericalSupported]);
});
