/*
 * Runs each address through both sanitizers and compares the pair of results, so that a row shows
 * where links and pictures are treated differently.
 */
import { expect, test } from 'vitest';
import { INERT_AD_URL, sanitizeTemplateMediaUrl, sanitizeTemplateUrl } from './templates';

// `/a/%2e./b` is refused only as a link, because pictures skip the check for parent folders. In
// `/a?b=/../c` the dots follow the "?", where that check doesn't look.
test.for<[url: string, link: string, media: string]>([
  ['https://a.example/b?c=d#e', 'https://a.example/b?c=d#e', 'https://a.example/b?c=d#e'],
  ['/a b("c")', '/a%20b%28%22c%22%29', '/a%20b%28%22c%22%29'],
  ['mailto:a@b.example', 'mailto:a@b.example', INERT_AD_URL],
  ['/a/%2e./b', INERT_AD_URL, '/a/%2e./b'],
  ['/a?b=/../c', '/a?b=/../c', '/a?b=/../c'],
  ['data:image/png;base64,iVBO+/==', INERT_AD_URL, 'data:image/png;base64,iVBO+/=='],
  ['data:image/svg+xml,<svg onload=a()>', INERT_AD_URL, INERT_AD_URL],
  ['JavaScript:a()', INERT_AD_URL, INERT_AD_URL],
  ['javascript&colon;a()', INERT_AD_URL, INERT_AD_URL],
  ['ftp://a.example', INERT_AD_URL, INERT_AD_URL],
])('%s', ([url, link, media]) => {
  expect([sanitizeTemplateUrl(url), sanitizeTemplateMediaUrl(url)]).toEqual([link, media]);
});
