import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Browser, BrowserContextOptions, Page } from 'playwright';
import { afterAll, beforeAll, expect, type TestContext, test } from 'vitest';
import { LocalService } from '../service';
import type { Fault } from '../service/faults';
import { buildPlayer, playerFolder, projectDir } from '../tools/build.mjs';
import { SlowNetwork } from '../tools/slow-network.mjs';
import type { PlaybackSettings } from './fixtures/streaming-page';
import { launchBrowser } from './launch-browser';
import { busyOptions, holdBack } from './page-time';

let browser: Browser;

beforeAll(async () => {
  browser = await launchBrowser();
});

afterAll(() => browser?.close());

/**
 * Opens a page with a service of its own, so that tests can run at the same time and see only their own requests. At
 * the end of the test, the page is closed: if it played on, it would slow the other tests down.
 */
async function openPage({ onTestFinished }: TestContext, inBrowser = browser, options: BrowserContextOptions = {}) {
  const buildDir = mkdtempSync(path.join(tmpdir(), 'zuvio-streaming-'));
  const service = new LocalService({ projectDir, buildDir, playerFolder });
  await service.listen();
  const entry = path.join(projectDir, 'test/fixtures/streaming-page');
  await buildPlayer({ outdir: buildDir, localService: service.origin }, entry, []);
  const page = await inBrowser.newPage(options);
  await page.goto(`${service.origin}/vi/zvSampleAll/default.jpg`);
  await page.addScriptTag({ path: path.join(buildDir, 'base.js') });
  onTestFinished(async () => {
    await page.close();
    await service.close();
    rmSync(buildDir, { recursive: true });
  });
  return { page, service };
}

async function play(page: Page, settings: Partial<PlaybackSettings> = {}): Promise<void> {
  const defaults = { videoItags: ['137'], audioItag: '140', startSeconds: 0, isLive: false };
  // Sets a long time limit for responses, because a busy machine may be late without any fault.
  const policy = { requestNoDataTimeoutSeconds: 60, ...settings.policy };
  await page.evaluate(`streaming.load(${JSON.stringify({ ...defaults, ...settings, policy })})`);
}

const waitUntilPlaying = (page: Page, from: number, to: number) =>
  page.waitForFunction(`streaming.element.currentTime > ${from} && streaming.element.currentTime < ${to}`);

/** Waits until the buffer is full. The player then requests nothing until playback goes on. */
const waitUntilFilled = (page: Page) =>
  page.waitForFunction('streaming.element.buffered.length && streaming.element.buffered.end(0) > 20');

/** Records each time that playback stops because media is missing. Doesn't count stops because of a slow decoder. */
const watchStops = (page: Page) =>
  page.evaluate(`streaming.element.onwaiting = ({ target: { buffered, currentTime, seeking } }) => {
    const end = buffered.length && buffered.end(buffered.length - 1);
    if (currentTime && !seeking && end - currentTime < 1) streaming.errors.push('stop');
  }`);

function getRanges(service: LocalService, itag: string): number[][] {
  const requests = service.getRequests('media').filter(({ url }) => url.searchParams.get('itag') === itag);
  return requests.map(({ url }) => url.searchParams.get('range')!.split('-').map(Number));
}

test.concurrent.for<[string, Partial<PlaybackSettings>]>([
  ['H.264 and AAC', {}],
  ['VP9 and Opus', { videoItags: ['247'], audioItag: '251' }],
  ['responses that are read while they arrive', { policy: { streamResponses: true } }],
])('%s play to the end and fetch each byte once', async ([_, settings], context) => {
  const { page, service } = await openPage(context);
  await play(page, settings);
  await page.evaluate('streaming.element.playbackRate = 8');
  await page.waitForFunction('streaming.element.ended');
  expect(await page.evaluate('[streaming.source.mediaSource.readyState, streaming.errors]')).toEqual(['ended', []]);
  for (const itag of [settings.videoItags?.[0] ?? '137', settings.audioItag ?? '140']) {
    const ranges = getRanges(service, itag);
    const length = await page.evaluate(`streaming.loader.manifest.streams[${itag}].contentLength`);
    // One request must fetch both the file's header and the first media.
    expect(ranges[0]![1]).toBeGreaterThan(60_000);
    expect([...ranges.map(([start]) => start), length]).toEqual([0, ...ranges.map(([, end]) => end! + 1)]);
  }
});

test.concurrent('formats that tell neither their rate nor their length play, and never as a whole file', async (context) => {
  const { page, service } = await openPage(context);
  await play(page, { missing: ['bitrate', 'clen'] });
  await waitUntilPlaying(page, 2, 20);
  const requests = service.getRequests('media');
  expect(requests.filter(({ url }) => !url.searchParams.has('range'))).toEqual([]);
  expect(requests.length).toBeLessThan(20);
});

test.concurrent("the first picture doesn't wait for the rest of its answer", async (context) => {
  const { page, service } = await openPage(context);
  service.misbehave({ kind: 'media', itag: '264', count: 1, bytesPerSecond: 160_000 });
  // Counts the complete responses when the first picture appears. The browser lists a response only when it is
  // complete.
  await page.evaluate(`streaming.element.onloadeddata = () => {
    const answers = performance.getEntriesByType('resource').filter(({ name }) => name.includes('itag=264'));
    streaming.answersBeforePicture = answers.length;
  }`);
  // Requests so much at once that the response takes over six seconds: a slow machine needs more than one second to
  // show such a large picture.
  await play(page, { videoItags: ['264'], policy: { minVideoRequestBytes: 1_000_000 } });
  await page.waitForFunction('streaming.answersBeforePicture !== undefined');
  expect(await page.evaluate('streaming.answersBeforePicture')).toBe(0);
  await waitUntilPlaying(page, 0.5, 10);
});

test.concurrent.for([
  ['nowhere', 0],
  ['on a fast network', 5_000_000],
] as const)(
  'a format that the network is too thin for is left before its picture shows, and nothing stops; last used %s',
  async ([_, byterate], context) => {
    const network = new SlowNetwork(20_000, 20);
    context.onTestFinished(() => network.close());
    const proxy = { server: await network.listen(), bypass: '<-loopback>' };
    const { page, service } = await openPage(context, browser, { proxy });
    const data = JSON.stringify({ delay: 0.1, stall: 0, byterate, init: 1 });
    const stored = JSON.stringify({ data, creation: Date.now(), expiration: Date.now() + 1e9 });
    if (byterate) await page.evaluate((value) => localStorage.setItem('zv-player-bandwidth', value), stored);
    await watchStops(page);
    await play(page, { videoItags: ['264', '134'] });
    await waitUntilPlaying(page, 8, 30);
    expect(await page.evaluate('streaming.formats')).toEqual(['264', '134']);
    // The first format was requested only once, and the lower one from the start of the video.
    expect([getRanges(service, '264').length, getRanges(service, '134')[0]![0]]).toEqual([1, 0]);
    expect(await page.evaluate('streaming.errors')).toEqual([]);
  },
);

test.concurrent('a format that the network carries no longer is left in time, and nothing stops', async (context) => {
  const network = new SlowNetwork(75_000, 20);
  context.onTestFinished(() => network.close());
  const proxy = { server: await network.listen(), bypass: '<-loopback>' };
  const { page } = await openPage(context, browser, { proxy });
  await play(page, { videoItags: ['264', '160'] });
  await waitUntilPlaying(page, 5, 30);
  await watchStops(page);
  network.bytesPerSecond = 15_000;
  await waitUntilPlaying(page, 20, 30);
  // Looks only at the last two formats: on a busy machine, the format may have changed before.
  expect(await page.evaluate('[streaming.formats.slice(-2), streaming.errors]')).toEqual([['264', '160'], []]);
});

test.concurrent.for<[string, string[]]>([
  ['MP4', ['136', '160']],
  ['WebM', ['247', '243']],
])(
  'once the network carries more, a better picture takes the place of what lies ready, and nothing stops: %s',
  async ([_, videoItags], context) => {
    const network = new SlowNetwork(12_000, 20);
    context.onTestFinished(() => network.close());
    const proxy = { server: await network.listen(), bypass: '<-loopback>' };
    const { page } = await openPage(context, browser, { proxy });
    await play(page, { videoItags });
    await page.waitForFunction(`(() => {
    const { buffered, currentTime, videoHeight } = streaming.element;
    return videoHeight < 720 && buffered.length && buffered.end(0) > currentTime + 6;
  })()`);
    await watchStops(page);
    const readyEnd = await page.evaluate('streaming.element.buffered.end(0)');
    network.bytesPerSecond = 500_000;
    const lowHeight = await page.evaluate('streaming.element.videoHeight');
    const shown = await page.waitForFunction(`(() => {
    const { videoHeight, currentTime } = streaming.element;
    // Looks 0.1 seconds ahead, because the visible picture may be a little ahead of the element's time.
    const format = streaming.loader.videoTrack.appendedFormats.getFormatAt(currentTime + 0.1);
    return videoHeight > ${lowHeight} && [currentTime, format.id];
  })()`);
    const [time, format] = (await shown.jsonValue()) as [number, string];
    expect(time).toBeLessThan(readyEnd as number);
    expect([format, await page.evaluate('streaming.errors.includes("stop")')]).toEqual([videoItags[0], false]);
  },
);

test.concurrent('a far seek fetches what is there, a seek back into the buffer nothing', async (context) => {
  const { page, service } = await openPage(context);
  await play(page);
  await waitUntilPlaying(page, 1, 10);
  // Pauses, because the player would request more media during playback.
  await page.evaluate('streaming.element.pause()');
  await waitUntilFilled(page);
  const before = getRanges(service, '137').length;
  await page.evaluate('streaming.seek(49); streaming.element.play()');
  await waitUntilPlaying(page, 49.5, 60);
  const segmentStart = 'streaming.loader.manifest.streams[137].index.getByteOffset(12)';
  expect(getRanges(service, '137')[before]![0]).toBe(await page.evaluate(segmentStart));

  await page.waitForFunction('streaming.source.mediaSource.readyState === "ended"');
  const getStarts = () =>
    service
      .getRequests('media')
      .map(({ url }) => `${url.searchParams.get('itag')} ${url.searchParams.get('range')!.split('-')[0]}`);
  const fetched = getStarts();
  await page.evaluate('streaming.seek(3)');
  await waitUntilPlaying(page, 3.5, 10);
  // The player may request new media after the end of the buffer, but must not fetch anything twice.
  expect(
    getStarts()
      .slice(fetched.length)
      .filter((start) => fetched.includes(start)),
  ).toEqual([]);
});

test.concurrent('a step back after a jump fetches only what is missing, and plays to the end', async (context) => {
  const { page, service } = await openPage(context);
  await play(page, { startSeconds: 36 });
  await page.waitForFunction('streaming.source.mediaSource.readyState === "ended"');
  await page.evaluate('streaming.seek(26); streaming.element.playbackRate = 8');
  await page.waitForFunction('streaming.element.ended');
  for (const itag of ['137', '140']) {
    const ranges = getRanges(service, itag).sort(([a], [b]) => a! - b!);
    expect(ranges.filter(([start], i) => start! <= (ranges[i - 1]?.[1] ?? -1))).toEqual([]);
  }
  expect(await page.evaluate('streaming.errors')).toEqual([]);
});

test.concurrent('a clock that is set back while a video plays holds nothing up', async (context) => {
  const { page } = await openPage(context);
  await play(page);
  await page.evaluate('streaming.seek(10)');
  await waitUntilPlaying(page, 10.5, 20);
  await page.evaluate('{ const { now } = Date; Date.now = () => now() - 3600_000; }');
  await page.evaluate('streaming.element.playbackRate = 8');
  await page.waitForFunction('streaming.element.ended');
});

test.concurrent.for<[string, object, string[]]>([
  ['404', { status: 404 }, ['net.badstatus', 'net.badstatus']],
  ['503', { status: 503 }, ['net.badstatus', 'net.badstatus']],
  ['an empty answer', { status: 204 }, ['net.nocontent', 'net.nocontent']],
  // This response arrives so slowly that even a busy page notices its start before it breaks off.
  ['a body cut short', { cutAfterBytes: 40_000, bytesPerSecond: 20_000 }, ['net.closed', 'net.closed']],
  ['no answer', { noAnswer: true }, ['net.timeout', 'net.timeout']],
  ['a redirect', { redirectToOrigin: '' }, []],
  ['a slow server', { bytesPerSecond: 60_000, count: 5 }, []],
])('playback survives %s, at its start and after a seek', async ([_, fault, errors], context) => {
  const { page, service } = await openPage(context);
  const spoilNextRequest = () => {
    const target = 'redirectToOrigin' in fault ? { redirectToOrigin: service.origin } : {};
    service.misbehave({ kind: 'media', count: 1, ...fault, ...target });
  };
  spoilNextRequest();
  await play(page, 'noAnswer' in fault ? { policy: { requestNoDataTimeoutSeconds: 5 } } : {});
  await waitUntilPlaying(page, 0.5, 10);
  await waitUntilFilled(page);
  // Delays all requests for media until the seek has begun. Without this, the fault could hit a request that the seek
  // cancels.
  const bringMedia = await holdBack(page, '**/videoplayback*');
  await page.evaluate('streaming.seek(40)');
  spoilNextRequest();
  bringMedia();
  await waitUntilPlaying(page, 40.5, 50);
  expect(await page.evaluate('streaming.errors')).toEqual(errors);
});

/** Replaces a part of the answer by zeros, as some caches do. */
const blank = (start = 0, end?: number): Fault => ({
  change: (answer) => ({ ...answer, body: Buffer.from(answer.body as Buffer).fill(0, start, end) }),
});
/** Goes on for ever after the requested bytes. These arrive at once, because a slow answer may rightly cost quality. */
const endless: Fault = {
  change: ({ body = '', ...answer }) => ({
    ...answer,
    liveBody(write) {
      write(body);
      const timer = setInterval(() => write(Buffer.alloc(25_000)), 50);
      return () => clearInterval(timer);
    },
  }),
};

test.concurrent.for<[string, string[], Fault, Partial<PlaybackSettings>]>([
  ['headers of the sound, twice', ['140', '140'], blank(), {}],
  ['headers of WebM', ['247', '251'], blank(), { videoItags: ['247', '243'], audioItag: '251' }],
  ['an init segment alone', ['137'], blank(0, 700), {}],
  ['media after the headers', ['137'], blank(980), {}],
  ['newest live segments', ['134', '140'], blank(), { isLive: true, videoItags: ['134', '133'] }],
  ['answers that never end', ['137', '140'], endless, {}],
])(
  'damaged answers cost neither playback nor quality: %s',
  busyOptions,
  async ([_, itags, fault, settings], context) => {
    const { page, service } = await openPage(context);
    for (const itag of itags) service.misbehave({ kind: 'media', itag, count: 1, ...fault });
    await play(page, { videoItags: ['137', '134'], ...settings });
    await page.waitForFunction('streaming.element.played.length && streaming.element.played.end(0) > 8');
    expect(await page.evaluate('streaming.formats.length')).toBe(1);
    expect(await page.evaluate('streaming.errors.filter((error) => error.includes("fatal"))')).toEqual([]);
  },
);

test.concurrent(
  'while the buffer lasts, a busy service costs neither time nor quality, and hears no storm',
  busyOptions,
  async (context) => {
    const { page, service } = await openPage(context);
    await play(page, { videoItags: ['137', '134'] });
    await waitUntilPlaying(page, 0.5, 10);
    // Pauses until the buffer is full, so that even on a slow machine this happens before the service gets busy.
    await page.evaluate('streaming.element.pause()');
    await waitUntilFilled(page);
    await watchStops(page);
    const before = getRanges(service, '137').length;
    // The other format works, so that the player could take it.
    service.misbehave({ kind: 'media', itag: '137', status: 503 });
    await page.evaluate('streaming.element.playbackRate = 2; streaming.element.play()');
    await waitUntilPlaying(page, 9, 60);
    expect(getRanges(service, '137').length - before).toBeLessThan(8);
    // Pauses while enough is buffered, until the format has failed as often as one that is given up.
    await page.evaluate('streaming.element.pause()');
    await page.waitForFunction('streaming.errors.length > 3');
    service.behave();
    await page.evaluate('streaming.element.playbackRate = 1; streaming.element.play()');
    await waitUntilPlaying(page, 18, 60);
    expect(await page.evaluate('[streaming.formats, ...new Set(streaming.errors)]')).toEqual([
      ['137'],
      'net.badstatus',
    ]);
  },
);

test.concurrent('a format that the service refuses gives way to another until it is served again', async (context) => {
  const { page, service } = await openPage(context);
  service.misbehave({ kind: 'media', itag: '137', status: 404 });
  await play(page, { videoItags: ['137', '134'] });
  await page.waitForFunction('streaming.element.videoHeight === 360');
  service.behave();
  await page.waitForFunction('streaming.formats.length > 2');
  await page.evaluate('streaming.element.playbackRate = 4');
  // The buffered media of the lower format must be replaced before it is played.
  await page.waitForFunction('streaming.element.videoHeight === 1080');
  expect(await page.evaluate('[...streaming.formats, streaming.element.currentTime < 40]')).toEqual([
    '137',
    '134',
    '137',
    true,
  ]);
});

test.concurrent('the picture follows the network without a gap', async (context) => {
  const { page, service } = await openPage(context);
  service.misbehave({ kind: 'media', bytesPerSecond: 30_000 });
  const bestFirst = ['264', '137', '136', '135', '134', '133', '160'];
  await play(page, { videoItags: bestFirst });
  await page.waitForFunction('streaming.formats.length > 1');
  service.behave();
  await page.evaluate('streaming.element.playbackRate = 8');
  await page.waitForFunction('streaming.source.mediaSource.readyState === "ended"');
  expect(await page.evaluate('[streaming.element.buffered.length, streaming.errors]')).toEqual([1, []]);
  const ranks = (await page.evaluate<string[]>('streaming.formats')).map((itag) => bestFirst.indexOf(itag));
  expect(ranks[0]).toBe(0);
  // The quality must have risen again. On a busy machine, it rises in several steps, and not always to the best.
  expect(ranks[ranks.length - 1]).toBeLessThan(Math.max(...ranks));
});

test.concurrent('a format with unreadable headers gives way to the next', async (context) => {
  const { page } = await openPage(context);
  await page.route(/videoplayback.*itag=137/, async (route) => {
    const response = await route.fetch();
    await route.fulfill({ response, body: Buffer.alloc((await response.body()).length) });
  });
  await play(page, { videoItags: ['137', '135'] });
  await waitUntilPlaying(page, 0.5, 10);
  expect(await page.evaluate('streaming.formats')).toEqual(['137', '135']);
});

test.concurrent('a full buffer is made smaller and playback goes on', async (context) => {
  const smallBrowser = await launchBrowser([
    '--autoplay-policy=no-user-gesture-required',
    '--mse-video-buffer-size-limit-mb=1',
  ]);
  context.onTestFinished(() => smallBrowser.close());
  const { page } = await openPage(context, smallBrowser);
  await play(page, { policy: { initialReadaheadSeconds: 0 } });
  // Pauses, because played media is removed from the buffer: on a slow machine, it would never be full.
  await page.evaluate('streaming.element.pause()');
  await page.waitForFunction('streaming.loader.policy.videoBufferBytes < 20 * 2 ** 20');
  await page.evaluate('streaming.element.playbackRate = 8; streaming.element.play()');
  await page.waitForFunction('streaming.element.ended');
  expect(await page.evaluate('streaming.errors')).toEqual([]);
});

test.concurrent('a live stream starts behind its head, with both tracks at the same segment', async (context) => {
  const { page, service } = await openPage(context);
  await play(page, { isLive: true, policy: { isLiveStream: true, manifestlessSynchronized: true } });
  await page.waitForFunction('streaming.element.buffered.length && streaming.element.buffered.end(0) > 15');
  await waitUntilPlaying(page, 3, 15);
  // Reads the numbers of the requested segments. The first request of each track asks for the newest segment and has no
  // number, which becomes 0 here.
  const [video, audio] = ['137', '140'].map((itag) => {
    const requests = service.getRequests('media').filter(({ url }) => url.searchParams.get('itag') === itag);
    return requests.slice(0, 4).map(({ url }) => Number(url.searchParams.get('sq')));
  });
  const second = video![1]!;
  expect(video).toEqual([0, second, second + 1, second + 2]);
  expect(audio).toEqual(video);
  expect(await page.evaluate('streaming.errors')).toEqual([]);
});

test.concurrent('a live stream plays at once, even if it has only one segment', async (context) => {
  const { page, service } = await openPage(context);
  service.liveSource.startTime = Date.now() - 5000;
  await play(page, { isLive: true, policy: { isLiveStream: true, manifestlessSynchronized: true } });
  await waitUntilPlaying(page, 0.3, 15);
  expect(await page.evaluate('streaming.errors')).toEqual([]);
});

test.concurrent.for<[string, number, number]>([
  ['on a network too slow for the preset, a live stream begins with a lower format', 87_500, 360],
  ['a live stream begins with the preset if the network nearly carries that', 400_000, 1080],
])('%s', busyOptions, async ([_, bytesPerSecond, height], context) => {
  const network = new SlowNetwork(bytesPerSecond, 20);
  context.onTestFinished(() => network.close());
  const proxy = { server: await network.listen(), bypass: '<-loopback>' };
  const { page, service } = await openPage(context, browser, { proxy });
  await page.evaluate('presetting_video_quality = "hd1080"');
  const policy = { isLiveStream: true, manifestlessSynchronized: true };
  await play(page, { isLive: true, videoItags: ['137', '134'], policy });
  const shown = await page.waitForFunction('streaming.element.videoHeight');
  expect(await shown.jsonValue()).toBe(height);
  // The second picture has the lower format in any case.
  const getItags = () => service.getRequests('media').map(({ url }) => url.searchParams.get('itag'));
  await context.expect
    .poll(() =>
      getItags()
        .filter((itag) => itag !== '140')
        .slice(0, 2),
    )
    .toEqual(['137', '134']);
});

test.concurrent('a live stream waits for a busy service, and for segments that are not made yet', async (context) => {
  const { page, service } = await openPage(context);
  service.misbehave({ kind: 'media', status: 503, count: 4 });
  service.misbehave({ kind: 'media', status: 204, count: 4 });
  await play(page, { isLive: true, policy: { isLiveStream: true, manifestlessSynchronized: true } });
  await waitUntilPlaying(page, 3, 15);
  expect(await page.evaluate('streaming.errors')).toEqual(Array(4).fill('net.badstatus'));
});
