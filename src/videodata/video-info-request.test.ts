/*
 * Runs requests for video information from sending to published events, against a scripted
 * `XMLHttpRequest` and fake timers. A test queues answers, each send takes the next one, and the
 * video reports the outcome through its events, which are compared in order. The addresses are
 * recorded too, because they show how often a request was sent and how its repetitions were
 * counted. Queue and address list are static and shared by all tests, so the list is emptied after
 * each test and the queue is replaced before requests are sent.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { sendVideoInfoRequestEarly } from './early-video-info';
import { sampleVideoInfo } from './sample-video-info';
import { VideoData } from './video-data';
import type { VideoInfoSettings } from './video-info-request';

/** Answers each request with the next entry of `answers`, which is a status and a body. */
class ScriptedXhr extends EventTarget {
  /**
   * Static, because the code under test creates the request objects itself and a test never holds
   * one.
   */
  static answers: [status: number, body: string][] = [];
  static readonly urls: string[] = [];
  readonly onloadend = null;
  readyState = 0;
  status = 0;
  responseText = '';
  responseType = '';

  get response(): string {
    return this.responseText;
  }

  open(_method: string, url: string): void {
    ScriptedXhr.urls.push(url);
  }

  setRequestHeader(): void {}

  send(): void {
    // With an empty queue the status is 0, which looks like a network failure, so an unexpected
    // extra request shows up as an error event.
    [this.status, this.responseText] = ScriptedXhr.answers.shift() ?? [0, ''];
    this.readyState = 4;
    // Answers later, as a real request does. Under fake timers the event waits until the test runs
    // the timers, which leaves time to dispose the video in between.
    setTimeout(() => this.dispatchEvent(new Event('loadend')));
  }
}

beforeEach(() => {
  // The fake clock also drives `Date.now`, so tests can measure retry delays of several seconds
  // without waiting for them.
  vi.useFakeTimers();
  vi.stubGlobal('XMLHttpRequest', ScriptedXhr);
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  ScriptedXhr.urls.length = 0;
});

const url = 'https://www.zuvio.com/get_video_info?video_id=sampleVideo';

const settings: VideoInfoSettings = {
  url,
  maxRetries: 0,
  timeoutMs: 0,
  withCredentials: false,
  sendVisitorIdHeader: false,
  usePromiseRequest: false,
  checkHouseBrandVars: false,
  setDataOnFail: true,
};

/** Removes the formats and all that follows them. */
const withoutFormats = sampleVideoInfo.split('&adaptive_fmts')[0];
/**
 * Has no formats but gives a status other than OK, so the answer counts as complete and isn't
 * requested again.
 */
const unplayable = `${withoutFormats}&player_response={"playabilityStatus":{"status":"UNPLAYABLE"}}`;
const withoutResponse = sampleVideoInfo.split('&player_response')[0];

/** Runs a whole request. Returns the video and the events that it published. */
function request(answers: [number, string][], maxRetries = 2, args = {}): [VideoData, unknown[]] {
  ScriptedXhr.answers = answers;
  const video = new VideoData({ video_id: 'sampleVideo', ...args });
  const events: unknown[] = [];
  video.subscribe('dataloaded', () => events.push('dataloaded'));
  video.subscribe('dataloaderror', ({ errorCode, fatal }) => events.push(`${errorCode} ${fatal}`));
  video.subscribe('onStatusFail', ({ reason }) => events.push(reason));
  // Set here as for a request in progress, so that a test can see it turn false.
  video.isLoading = true;
  video.sendVideoInfoRequest({ ...settings, maxRetries });
  // Also runs the retry timers, so the whole exchange is over when this returns, unless promises
  // are involved.
  vi.runAllTimers();
  return [video, events];
}

describe('the request for video information', () => {
  test('makes a video playable and keeps its own token', () => {
    const answer = `${sampleVideoInfo}&oauth_token=theirs`;
    const [video, events] = request([[200, answer]], 2, { oauth_token: 'own' });
    expect(events).toEqual(['dataloaded']);
    expect(video).toMatchObject({ title: 'Clock & numbers, 100 %', oauthToken: 'own', isLoading: false });
    expect(video.manifest && Object.keys(video.manifest.streams)).toHaveLength(5);
  });

  test('is sent three times, counted in its address', () => {
    // The second answer has status 200 but can't be read, so it is reported as a connection error
    // and not as a bad status. By the third, both retries are used up, which makes the error
    // fatal.
    const [, events] = request([
      [503, ''],
      [200, 'title=%ZZ'],
      [503, ''],
    ]);
    expect(events).toEqual([
      'manifest.net.badstatus false',
      'manifest.net.connect false',
      'manifest.net.retryexhausted true',
    ]);
    expect(ScriptedXhr.urls.map((url) => new URL(url).searchParams.get('playerretry'))).toEqual([null, '1', '2']);
  });

  test('is repeated once more, and sooner, if the network fails at once', () => {
    const start = Date.now();
    const [, events] = request([
      [0, ''],
      [200, sampleVideoInfo],
    ]);
    expect(events).toEqual(['manifest.net.connect false', 'dataloaded']);
    // The early repetition waits 500 ms, an ordinary one 5000.
    expect(Date.now() - start).toBeLessThan(1000);
    // The early repetition isn't counted, so its address has no `playerretry`.
    expect(ScriptedXhr.urls).toEqual([url, url]);
  });

  // With no retries allowed, a failure keeps its own error code but is fatal at once. Status 400
  // ends the attempts even though two retries are left. The answer that says why it has no formats
  // is accepted, and its error comes from the video having nothing to play.
  test.each<[string, [number, string][], number, unknown[]]>([
    ['a refused request is not repeated', [[400, '']], 2, ['manifest.net.retryexhausted true']],
    ['an ad gets one attempt', [[0, '']], 0, ['manifest.net.connect true']],
    ['an empty answer is a failure', [[200, '']], 0, ['manifest.net.connect true']],
    ['so is the page of a network', [[200, '<a href="/login?a=1&status=ok">']], 0, ['manifest.net.connect true']],
    ['so is an answer about something else', [[200, 'error=busy']], 0, ['manifest.net.connect true']],
    ['an answer may say why it has no formats', [[200, unplayable]], 2, ['manifest.net.retryexhausted true']],
    ['blanks and "&" may come first', [[200, `\r\n&${sampleVideoInfo}`]], 0, ['dataloaded']],
    ['the first name may be escaped', [[200, `%74est=1&${sampleVideoInfo}`]], 0, ['dataloaded']],
    ['and may have no value', [[200, `ad_tag&${sampleVideoInfo}`]], 0, ['dataloaded']],
    ['a refusal comes with its reason', [[200, 'status=fail&errorcode=150&reason=Private']], 2, ['Private']],
  ])('%s', (_, answers, maxRetries, expected) => {
    expect(request(answers, maxRetries)[1]).toEqual(expected);
  });

  // Each of these can be read but seems to lack something. Formats with a segment length, for
  // example, belong to a live stream, so a missing `live_playback` gives the damage away. An empty
  // player response counts as status OK, which doesn't explain missing formats.
  test.each([
    ['that ends inside the formats', sampleVideoInfo.slice(0, sampleVideoInfo.indexOf('itag%3D136'))],
    ['that ends inside a name', `${withoutResponse}&player_res`],
    ['that ends inside the player response', sampleVideoInfo.slice(0, -3)],
    ['that ends before the formats', withoutFormats],
    [
      'that has live formats, but no word that the video is live',
      sampleVideoInfo.replace('fps%3D30', 'target_duration_sec%3D4'),
    ],
    ['without formats, but also without a reason', `${withoutFormats}&player_response={}`],
    ['with other separators', sampleVideoInfo.replaceAll('&', '&amp;')],
  ])('is repeated after an answer %s', (_, damaged) => {
    const [video, events] = request([
      [200, damaged],
      [200, sampleVideoInfo],
    ]);
    // An incomplete answer publishes no error before it is repeated.
    expect(events).toEqual(['dataloaded']);
    expect(Object.keys(video.manifest!.streams)).toHaveLength(5);
  });

  test('takes answers of a service that never sends a player response', () => {
    // Another argument follows the formats, which shows that they are whole, so one answer is
    // enough.
    expect(request([[200, `${withoutResponse}&rvs=1`]])[1]).toEqual(['dataloaded']);
    // If the formats come last, they may have been cut short, so the request is repeated once.
    const answer: [number, string] = [200, withoutResponse];
    const start = Date.now();
    // The second answer is identical, but it is taken as it is, because an incomplete answer is
    // repeated just once.
    expect(request([answer, answer])[1]).toEqual(['dataloaded']);
    expect(Date.now() - start).toBeLessThan(1000);
  });

  test('follows an answer that was asked for early and leads elsewhere', async () => {
    const elsewhere = 'https://www.zuvio.com/elsewhere';
    ScriptedXhr.answers = [[200, elsewhere]];
    sendVideoInfoRequestEarly(url);
    // The early request has already used up its answer, so this queue serves the address it leads
    // to.
    const [, events] = request([[200, sampleVideoInfo]]);
    // The early answer arrives through promises, which the synchronous timer run inside `request`
    // can't complete. The event therefore reaches the array after that call has returned.
    await vi.runAllTimersAsync();
    expect(events).toEqual(['dataloaded']);
    expect(ScriptedXhr.urls).toEqual([url, elsewhere]);
  });

  test('means nothing to a disposed video', () => {
    ScriptedXhr.answers = [[200, sampleVideoInfo]];
    const video = new VideoData({ video_id: 'v' });
    video.sendVideoInfoRequest(settings);
    // Disposed after sending but before the answer arrives, which happens when the timers run.
    video.dispose();
    vi.runAllTimers();
    expect(video.title).toBe('');
  });
});
