/*
 * Pins down which addresses count as the service's own or as trusted, and how addresses and load
 * arguments are rewritten. The first group runs one table through the checks and two bare
 * patterns, then covers logging, base addresses and moving an address to the page. The second
 * group feeds the different call forms of the load functions into their normalizers and compares
 * the resulting objects. The logging test puts a stub on the shared `pageWindow.zv`, which is
 * removed after each test.
 */
import { afterEach, describe, expect, test } from 'vitest';
import { normalizePlaylistLoadArgs, normalizeVideoLoadArgs, parseVideoUrlArgs } from '../page/load-arguments';
import { pageWindow } from '../page/page-globals';
import { trustedEmbedderPattern, trustedOriginPattern } from '../page/service-settings';
import {
  applyPageProtocol,
  extractServiceBaseUrl,
  isAudienceMeasurementUrl,
  isBrandSurveyUrl,
  isServicePage,
  isServiceUrl,
  isTrustedImageUrl,
  isTrustedStreamUrl,
  moveUrlToPageHost,
} from './trusted-urls';

afterEach(() => {
  // Without this, the stub would go on collecting messages from later tests.
  delete pageWindow.zv.logging;
});

describe('trusted addresses', () => {
  // Puts the bare pattern into the form of a check for the table. Unlike `leadsTo`, it tests the
  // address only as written.
  const embedder = (url: string) => trustedEmbedderPattern.test(url);
  const origin = (url: string) => trustedOriginPattern.test(url);

  // The rows with "/url" exercise both passes of `leadsTo`. In "/a/%252e.\/URL", the first pass
  // turns "%252e" into ".", which completes a ".."; resolving again then drops "/a", and the
  // pattern sees the path that a server could end up with.
  test.each([
    [isServiceUrl, 'https://www.zuvio.com/watch?v=a', true],
    [isServiceUrl, '/watch?v=a', true],
    [isServiceUrl, '//other.example?zuvio.com', false],
    [isServiceUrl, '/\\other.example', false],
    [isServiceUrl, 'https://www.zuvio.com@other.example/', false],
    [isServicePage, 'https://go.zuvio.com/a', true],
    [isServicePage, 'https://www.zuvio.com/redirect?q=https://other.example/', false],
    [isTrustedStreamUrl, 'https://r1---sn-abc.zuviovideo.com:8443/videoplayback?id=1', true],
    [isTrustedStreamUrl, 'https://www.zuvio.com', true],
    [isTrustedStreamUrl, '//images.norbixcontent.com/a', true],
    [isTrustedStreamUrl, 'https://zuvio.com.evil.example/', false],
    [isTrustedStreamUrl, 'https://www.zuvio.com:1@evil.example/', false],
    [isTrustedStreamUrl, 'https://evilzuvio.com/', false],
    [isTrustedStreamUrl, 'https://evil.example\\.zuvio.com/', false],
    [isTrustedStreamUrl, 'https://evil.example?.zuvio.com/', false],
    [isTrustedStreamUrl, '//www.zuvio.com/', false],
    [isTrustedStreamUrl, 'https://evil.example/https://www.zuvio.com/', false],
    [isTrustedStreamUrl, 'https://sandbox.norbixcontent.com/video', true],
    [isTrustedStreamUrl, 'https://sandbox.norbixcontent.com/url?q=https://evil.example', false],
    [isTrustedStreamUrl, 'https://sandbox.norbixcontent.com/./url?q=https://evil.example', false],
    [isTrustedImageUrl, 'https://sandbox.norbixcontent.com/%75rl?q=https://evil.example', false],
    [isTrustedStreamUrl, 'https://sandbox.norbixcontent.com/a/%252e.\\/URL?q=https://evil.example', false],
    [isTrustedStreamUrl, 'images.norbixcontent.com/../../a', false],
    [isTrustedStreamUrl, 'http://localhost:8081/videoplayback', false],
    [isTrustedImageUrl, 'https://i.zuvioimages.com/vi/abc/0.jpg', true],
    [isTrustedImageUrl, 'javascript:alert(1)//www.zuvio.com/', false],
    [isBrandSurveyUrl, 'https://www.zuvio.com/sitead/xsul?a=1', true],
    [isBrandSurveyUrl, 'https://www.zuvio.com/sitead/other', false],
    [isAudienceMeasurementUrl, 'http://anything.example/ping#ocr', true],
    [embedder, 'http://blog.zuvio.com/post', true],
    [embedder, 'https://blog.example/post', false],
    [origin, 'https://a.b.zuvio.com', true],
    [origin, 'http://a.zuvio.com', false],
    [origin, 'https://zuvio.com.evil.example', false],
    [origin, 'https://user.sandbox.norbix.com', false],
  ])('%o of %s is %s', (check, url, expected) => {
    expect(check(url)).toBe(expected);
  });

  test('a rejected address is reported only when asked', () => {
    const messages: string[] = [];
    pageWindow.zv.logging = { errors: { log: (error: Error, level: string) => messages.push(level, error.message) } };
    isTrustedStreamUrl('ftp://x');
    isTrustedStreamUrl('ftp://x', true);
    // The list holds one level and one message, which proves that the first call, without
    // `report`, logged nothing.
    expect(messages).toEqual(['WARNING', 'Player URL validator detects invalid url. Trusted Stream URL: ftp://x']);
  });

  // Splitting at "/" with a limit of 3 keeps "https:", "" and the host with its port; the limit of
  // 5 for documents also keeps two folders, here "a" and "example.org".
  test.each([
    ['https://www.zuvio.com:81/watch?v=1', 'https://www.zuvio.com:81/'],
    ['https://docs.norbix.com/a/example.org/file', 'https://docs.norbix.com/a/example.org/'],
    ['https://other.zuvio.com/', ''],
    ['https://www.example.org/', ''],
  ])('the base address in %s', (url, base) => {
    expect(extractServiceBaseUrl(url)).toBe(base);
  });

  test('addresses move to the page', () => {
    // This needs a test page with a port in its address: otherwise `moveUrlToPageHost` would keep
    // ":1", and the result would differ from `location.origin`.
    expect(moveUrlToPageHost('https://other.example:1/a?b#c')).toBe(`${location.origin}/a?b#c`);
    expect(applyPageProtocol('ftp://other.example:1/a')).toBe(`${location.protocol}//other.example:1/a`);
  });
});

describe('load arguments', () => {
  test('videos', () => {
    // A start at 0 is left out, like a missing one. `toEqual` ignores undefined fields, so the key
    // itself may still exist.
    expect(normalizeVideoLoadArgs({ videoId: 'a', startSeconds: 0 })).toEqual({ videoId: 'a' });
    expect(normalizeVideoLoadArgs('a', 5, 'large')).toEqual({
      videoId: 'a',
      startSeconds: 5,
      suggestedQuality: 'large',
    });
    expect(parseVideoUrlArgs('https://x/embed/abc?x=1', 3)).toEqual({
      mediaContentUrl: 'https://x/embed/abc?x=1',
      startSeconds: 3,
      videoId: 'abc',
    });
    // The address decides about the video: as it names none, the "old" id passed beside it must
    // not survive.
    expect(parseVideoUrlArgs({ mediaContentUrl: 'https://x/watch', videoId: 'old' })).toEqual({
      mediaContentUrl: 'https://x/watch',
    });
  });

  test('a text of 16 characters names a stored list', () => {
    expect(normalizePlaylistLoadArgs('0123456789abcdef', 2)).toEqual({ list: 'PL0123456789abcdef', index: 2 });
    expect(normalizePlaylistLoadArgs(['a', 'b'])).toEqual({ playlist: ['a', 'b'] });
    // An index of 0 is dropped, as the start of a video is.
    expect(normalizePlaylistLoadArgs({ list: 'X', index: 0 })).toEqual({ list: 'X' });
  });
});
