/*
 * Checks what a signed-in page sends to the internal API, and the origin and digest helpers behind
 * its authorization. The request tests run the real client against a replaced fetch and a replaced
 * cookie, so nothing reaches the network. The settings are written again before each of them.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { setConfigValues } from '../page/config-registry';
import { buildCorewireContext, CorewireClient, sendCorewireRequest } from './internal-api-client';
import { createSha1, normalizeOrigin } from './origin-and-digest';

describe('internal API client', () => {
  const fetch = vi.fn<typeof window.fetch>();

  beforeEach(() => {
    // The reset empties the list of calls, so the first call is the current test's own. Each test
    // gets a new Response, because a body can be read only once.
    vi.stubGlobal('fetch', fetch.mockReset().mockResolvedValue(new Response('{"ok":true}')));
    vi.spyOn(document, 'cookie', 'get').mockReturnValue('ZVSESSION=secret');
    setConfigValues({ COREWIRE_API_KEY: 'K', COREWIRE_API_VERSION: 'v1', VISITOR_DATA: 'V' });
    // With this flag, the client sends by fetch. Otherwise the replaced function would never be
    // called.
    setConfigValues('EXPERIMENT_FLAGS', { use_fetch_for_op_xhr: true });
  });

  afterEach(() => {
    vi.restoreAllMocks();
    vi.unstubAllGlobals();
  });

  // The origin header goes only with an authorization to the page's own host. The privacy-enhanced
  // host gets no authorization, although the session cookie exists.
  test.each([
    ['', ['Authorization', 'Content-Type', 'X-Norb-AuthUser', 'X-Norb-Visitor-Id', 'x-origin']],
    ['https://api.example', ['Authorization', 'Content-Type', 'X-Norb-AuthUser', 'X-Norb-Visitor-Id']],
    ['https://www.zuvio-nocookie.com', ['Content-Type', 'X-Norb-Visitor-Id']],
  ])('headers of a signed-in page for the host "%s"', async (hostOverride, names) => {
    const client = new CorewireClient({ corewireApiKey: 'K', corewireApiVersion: 'v1', clientName: 'C', hostOverride });
    const answer = await new Promise((resolve) => {
      sendCorewireRequest(client, 'log_event', { a: 1 }, { onSuccess: resolve });
    });
    const [url, request] = fetch.mock.calls[0];
    expect(answer).toEqual({ ok: true });
    expect(url).toBe(`${hostOverride}/zvi/v1/log_event?alt=json&key=K`);
    expect(request).toMatchObject({ method: 'POST', body: '{"a":1}', credentials: 'include' });
    // Sorting puts capitals before small letters, so "x-origin" comes last.
    expect(Object.keys(request!.headers!).sort()).toEqual(names);
    expect(JSON.stringify(request!.headers)).not.toContain('secret');
  });

  test('the context leaves out what is not known', () => {
    setConfigValues('COREWIRE_CONTEXT_HL', 'de');
    // The round trip through JSON drops undefined fields, as sending does. "WEB" is the default
    // name.
    expect(JSON.parse(JSON.stringify(buildCorewireContext(new CorewireClient())))).toEqual({
      client: { hl: 'de', clientName: 'WEB' },
    });
  });
});

test.each([
  ['HTTPS://Example.ORG:443/path?q#f', 'https://example.org'],
  ['http://host:8080', 'http://host:8080'],
  ['/path', location.origin],
  ['', ''],
])('origin of "%s"', (url, origin) => {
  expect(normalizeOrigin(url)).toBe(origin);
});

test('SHA-1 agrees with the platform, whole or in pieces', async () => {
  // Each pair has 2 + 3 bytes, so the text has 150: two full blocks of 64 and 22 bytes more. The
  // cut after 7 characters falls at byte 17, inside the first block.
  const text = 'ü€'.repeat(30);
  const expected = new Uint8Array(await crypto.subtle.digest('SHA-1', new TextEncoder().encode(text)));
  const digest = createSha1();
  digest.update(text.slice(0, 7));
  digest.update(text.slice(7));
  expect(digest.digest()).toEqual(Array.from(expected));
  // The digest has added padding to the state, so a new message needs a reset.
  digest.reset();
  digest.update('abc');
  expect(digest.hexDigest()).toBe('A9993E364706816ABA3E25717850C26C9CD0D89D');
});
