/*
 * Tests the local service mostly from outside, through real HTTP requests to one instance that the
 * tests share. Its build folder is a temporary one with stub scripts, while media comes from the
 * project. Because the service remembers requests and settings between tests, some tests depend on
 * their order or put a setting back. Two tests go without HTTP and drive the catalogue and a TV's
 * channel session directly.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { get } from 'node:http';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { runInNewContext } from 'node:vm';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { LocalService } from '.';
import { Catalogue } from './catalogue';
import { ChannelSession } from './screens/channel-session';

const buildDir = mkdtempSync(path.join(tmpdir(), 'zuvio-service-'));
const service = new LocalService({ projectDir: '.', buildDir, playerFolder: 'player-1' });
/**
 * It already has a query, so tests append further parameters with "&".
 */
const media = '/videoplayback?id=zvSampleAll&itag=137';

beforeAll(() => {
  // The folder's name must match the `playerFolder` given to the service. The returned promise
  // makes the tests wait until the service listens.
  mkdirSync(path.join(buildDir, 'player-1'));
  for (const name of ['player-1/base.js', 'player_api.js']) writeFileSync(path.join(buildDir, name), '1;');
  return service.listen();
});
afterEach(() => service.behave());
afterAll(async () => {
  // The service is closed before its folder goes, so that it can't be asked for files that have
  // just been removed.
  await service.close();
  rmSync(buildDir, { recursive: true });
});

test('the page of reports lists what the statistics heard, newest first', async () => {
  // Each request is awaited before the next, which settles the order that the page must reverse.
  for (const time of [10, 20])
    await fetch(`${service.origin}/api/stats/watchtime?et=${time}`, { method: 'POST', body: 'x' });
  const list = await (await fetch(`${service.origin}/reports`)).text();
  // The pattern is anchored at both ends, so these two reports must be the only ones. That's why
  // this test comes before those that send other statistics.
  expect(list).toMatch(/^[\d:]{8} \/api\/stats\/watchtime\n {2}et: 20\n {2}x\n\n[\d:]{8} .*\n {2}et: 10\n {2}x\n$/);
});

/** Sends the path unchanged. `fetch` would resolve its "..". */
function getStatus(path: string, host = 'localhost'): Promise<number | undefined> {
  // The connection goes to the local service whatever `host` says; only the header changes.
  // `resume` discards the body, which would otherwise stay unread and hold the connection.
  return new Promise((resolve, reject) => {
    get(service.origin, { path, headers: { host } }, (response) => resolve(response.resume().statusCode)).on(
      'error',
      reject,
    );
  });
}

// Several rows belong together. Paths with "..", plain or encoded, must not lead out of their
// folder. '%E0%A4%A' is cut off in the middle of an escape and can't be decoded. "constructor" is
// a property that plain objects inherit, so a careless lookup would find it. For live segments,
// 'x' isn't a number and gives 400, while -1 is a number without a segment and gives 404.
test.each([
  ['/nothing', 404],
  ['/', 200],
  ['/embed/', 200],
  ['/embed/%E0%A4%A', 400],
  ['/zvs/jsbin/../../package.json', 404],
  ['/zvs/jsbin/..%2f..%2fpackage.json', 404],
  ['/vi/zvSampleAll/..%2fformats.jpg', 404],
  ['/vi/zvSampleAll/default.jpg', 200],
  ['/sb/zvSampleAll/1/M1.jpg', 200],
  ['/videoplayback?id=zvSampleAll&itag=9', 404],
  ['/api/manifest/dash/id/zvNothing', 404],
  ['/api/manifest/dash/id/zvLiveManifest?start_seq=x', 200],
  [`${media}&range=5-4`, 416],
  [`${media}&range=99999999-`, 416],
  [`${media}&range=x`, 400],
  ['/videoplayback?id=zvLive&itag=137&headm=3', 200],
  ['/videoplayback?id=zvLive&itag=137&sq=x', 400],
  ['/videoplayback?id=zvLive&itag=137&sq=-1', 404],
  ['/api/timedtext?type=list', 200],
  ['/api/timedtext?lang=de&fmt=srv3&tlang=fr', 200],
  ['/api/timedtext?lang=de&tlang=%3Cscript%3E', 404],
  ['/videoplayback?id=zvLiveDvr&itag=386&sq=1', 200],
  ['/api/stats/qoe?fmt=137', 204],
  ['/ads/tag?name=constructor&vpos=constructor', 200],
  ['/ads/ad-server.ts', 404],
  ['/ads/tea.mp4', 200],
  ['/ads/track?event=start', 200],
  ['/tv/bedroom', 200],
  ['/tv/constructor', 404],
  ['/api/divanix/pairing/constructor', 404],
  ['/api/divanix/bc/bind?RID=rpc&SID=x', 400],
])('GET %s is answered with %i', async (path, status) => {
  expect(await getStatus(path)).toBe(status);
});

// The same path can exist on one host and not on another: media has hosts of its own, and pages
// aren't found on the host for static files.
test.each([
  ['www.zuvio.com', '/embed/zvSampleAll', 200],
  ['static.zuvioimages.com', '/embed/zvSampleAll', 404],
  ['r3.zuviovideo.com', media, 200],
  ['www.zuvio.com', media, 404],
])('%s%s is answered with %i', async (host, path, status) => {
  expect(await getStatus(path, host)).toBe(status);
});

test('media is exactly the asked bytes, readable by the page that asks', async () => {
  const response = await fetch(`${service.origin}${media}&range=1000-1999`, { headers: { Origin: 'http://a.test' } });
  const file = readFileSync('service/media/137.mp4');
  // The asked range includes its last byte but `subarray` excludes its end, so 1000-1999 is
  // compared with 1000 to 2000.
  expect(Buffer.from(await response.arrayBuffer()).equals(file.subarray(1000, 2000))).toBe(true);
  // The range is a query parameter, not a Range header, so the answer is a plain 200 and not a
  // 206.
  expect(response.status).toBe(200);
  expect(response.headers.get('content-type')).toBe('video/mp4');
  // Browsers refuse "*" for requests with credentials, so the asking origin itself must be named.
  // Pictures, checked below, get no such headers.
  expect(response.headers.get('access-control-allow-origin')).toBe('http://a.test');
  expect(response.headers.get('access-control-allow-credentials')).toBe('true');
  const picture = await fetch(`${service.origin}/vi/zvSampleAll/default.jpg`, { headers: { Origin: 'http://a.test' } });
  expect([...picture.headers.keys()].filter((name) => name.includes('allow'))).toEqual([]);
});

test.each([
  ['/zvs/jsbin/player-1/base.js', 'max-age=31536000, immutable'],
  ['/player_api', 'max-age=3600'],
  ['/vi/zvSampleAll/default.jpg', 'max-age=3600'],
  [`${media}&range=0-9`, 'private, max-age=21600'],
  ['/embed/zvSampleAll', 'no-cache'],
  ['/ads/track?event=start', 'no-store'],
])('%s comes with "%s", and not again to whoever has kept it', async (address, lifetime) => {
  const { headers } = await fetch(service.origin + address);
  expect(headers.get('cache-control')).toBe(lifetime);
  // The second request hands back whatever validators the first answer carried. An absent header
  // is null and is dropped in the next step.
  const known = { 'If-None-Match': headers.get('etag'), 'If-Modified-Since': headers.get('last-modified') };
  const sent = Object.entries(known).filter((pair): pair is [string, string] => pair[1] !== null);
  expect((await fetch(service.origin + address, { headers: sent })).status).toBe(sent.length ? 304 : 200);
  // Without this check, an answer that lost both validators would pass above, since a 200 is
  // expected when nothing is sent.
  expect(sent.length > 0).toBe(lifetime !== 'no-store');
});

test('browsers that have kept the scripts of one build request those of the next', async () => {
  service.build.mark = 'second';
  const page = await (await fetch(`${service.origin}/embed/zvSampleAll`)).text();
  expect(page).toContain('/zvs/jsbin/second/player-1/base.js');
  expect((await fetch(`${service.origin}/player_api`)).headers.get('cache-control')).toBe('no-cache');
  // Later tests use the same service and expect addresses without a mark.
  service.build.mark = '';
});

test('texts travel compressed to whoever accepts it, media never', async () => {
  const ask = async (path: string, encoding: string) => {
    const response = await fetch(service.origin + path, { headers: { 'Accept-Encoding': encoding } });
    // `fetch` unpacks the body, so this is the length of the text and not of what travelled. It
    // must therefore be equal with and without gzip.
    return [response.headers.get('content-encoding'), (await response.text()).length];
  };
  const [encoding, length] = await ask('/embed/zvSampleAll', 'gzip, br');
  expect(encoding).toBe('gzip');
  expect(await ask('/embed/zvSampleAll', 'identity')).toEqual([null, length]);
  expect((await ask(`${media}&range=0-1999`, 'gzip'))[0]).toBeNull();
});

test('the embed page takes only the listed parameters, and none can leave its text', async () => {
  // If this text reached the page unescaped, its first tag would close the script early. The lazy
  // pattern below would then catch only a fragment, which would fail to run or lack the expected
  // values.
  const attack = '</script><script>stolen = 1</script>';
  const query = new URLSearchParams({ vq: attack, autoplay: '1', loaderUrl: 'http://evil.test/', fflags: 'a=true' });
  const response = await fetch(`${service.origin}/embed/${encodeURIComponent(attack)}?${query}`, {
    headers: { Referer: 'http://app.test/page' },
  });
  const [, script] = /<script>([\s\S]*?)<\/script>/.exec(await response.text())!;
  const page: Record<string, unknown> = {};
  // The script runs with `page` as its global object, so the variables it sets can be read there
  // as properties.
  runInNewContext(script!, page);
  expect(page).toMatchObject({
    presetting_video_quality: attack,
    zv: {
      config_: {
        PLAYER_CONFIG: {
          args: {
            video_id: attack,
            autoplay: '1',
            loaderUrl: 'http://app.test/page',
            fflags: expect.not.stringContaining('a=true'),
          },
        },
      },
    },
  });
});

// A lone video loops as a playlist of itself, unless the query names a playlist. With loop=0 both
// arguments are missing, and the language's hyphen becomes an underscore.
test.each([
  ['loop=1', ['1', 'zvSampleAll', 'en_US']],
  ['loop=1&playlist=a,b', ['1', 'a,b', 'en_US']],
  ['loop=0&hl=de-AT', [undefined, undefined, 'de_AT']],
])('the embed page tells the player what %s means', async (query, expected) => {
  const page = await (await fetch(`${service.origin}/embed/zvSampleAll?${query}`)).text();
  const [, config] = /config_: (.*) };/.exec(page)!;
  const { loop, playlist, hl } = JSON.parse(config).PLAYER_CONFIG.args;
  expect([loop, playlist, hl]).toEqual(expected);
});

test('a clip may have other H.264 formats than the sample', () => {
  const clip = JSON.parse(readFileSync('service/media/formats.json', 'utf8'));
  // Both formats are copies of the clip's first one and differ only in `itag`. The live video must
  // give 266 a bitrate of its own, while the unknown 999 keeps the copied one.
  const adaptive = [266, 999].map((itag) => ({ ...clip.adaptive[0], itag }));
  writeFileSync(path.join(buildDir, 'formats.json'), JSON.stringify({ ...clip, adaptive }));
  const bitrates = new Catalogue(buildDir).getVideo('zvLive')!.adaptive.map(({ bitrate }) => bitrate);
  expect(bitrates).toEqual([16_000_000, adaptive[1].bitrate]);
});

test('misbehaves as told: for the requests that fit, as often as told', async () => {
  // The four instructions wait in line, and each fitting request uses up one, in the order told.
  // The request for 140 fits none, so it gets a normal answer and leaves the line as it was.
  service.misbehave({ kind: 'media', itag: '137', status: 503, count: 1 });
  service.misbehave({ kind: 'media', itag: '137', cutAfterBytes: 500, count: 1 });
  service.misbehave({ kind: 'media', itag: '137', redirectToOrigin: 'http://other.test', count: 1 });
  service.misbehave({ kind: 'media', itag: '137', noAnswer: true, count: 1 });
  const ask = (itag = 137) => fetch(`${service.origin}/videoplayback?id=zvSampleAll&itag=${itag}&range=0-999`);

  expect((await ask(140)).status).toBe(200);
  expect((await ask()).status).toBe(503);
  // The headers arrive before the cut, so `fetch` itself succeeds and it is reading the body that
  // fails.
  await expect(ask().then((response) => response.arrayBuffer())).rejects.toThrow();
  expect(await (await ask()).text()).toBe(`http://other.test${media}&range=0-999`);
  // Silence can't be awaited, so a timer of 200 ms races the request and wins if no answer comes.
  expect(await Promise.race([ask(), new Promise((resolve) => setTimeout(resolve, 200, 'silence'))])).toBe('silence');
  expect((await ask()).status).toBe(200);
  // Earlier tests asked for media too, hence the last six. The cut answer still counts as 200, and
  // the one that never came as 0.
  expect(
    service
      .getRequests('media')
      .slice(-6)
      .map(({ status }) => status),
  ).toEqual([200, 503, 200, 200, 0, 200]);
});

test('if each message of a TV ends the answer, the next message waits for the next request', () => {
  const session = new ChannelSession(() => {});
  session.open();
  // The returned array goes on filling after `read` returns, as long as the session writes to this
  // answer.
  const read = (lastId: number) => {
    const answer: string[] = [];
    session.makeBackChannel(lastId, true)(
      (text) => answer.push(String(text)),
      () => answer.push('end'),
    );
    return answer;
  };
  // This request is open before anything is sent, so 'pause' goes out at once and ends it. 'play'
  // then finds no open answer and waits for the second request, which reports 2 as the last
  // message received. The number before each line break is the length of the text after it: 15
  // characters for `[[2,["pause"]]]`.
  const first = read(1);
  session.send('pause');
  session.send('play');
  expect([first, read(2)]).toEqual([
    ['15\n[[2,["pause"]]]', 'end'],
    ['14\n[[3,["play"]]]', 'end'],
  ]);
  session.end();
});
