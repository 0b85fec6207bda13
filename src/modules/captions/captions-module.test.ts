/*
 * Checks the captions module from outside: which track it shows, what it requests and what a later
 * module or video remembers. `openVideo` builds a fake application with video data and starts a
 * module, which `startModule` can replace for the same video. The tests drive the module through
 * page options and `toggleCaptions`, answer its requests by hand through `FakeRequest`, and read
 * back the shown track, the last address or the cues that reach the player. The module, the
 * applications, the sent requests and `localStorage` are shared, so the hooks clean up around each
 * test.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { FakeRequest } from '../../controls/fake-request';
import { CaptionTrack } from '../../media/language-tracks';
import { PlayerModuleApi } from '../../player/api/module-api';
import { FakeApplication } from '../../player/app/fake-application';
import type { PlayerArgs } from '../../videodata/argument-parsers';
import { VideoData } from '../../videodata/video-data';
import { CaptionsModule } from './captions-module';
import type { CaptionTextCue, CaptionWindowCue } from './windows/caption-cues';

/**
 * The address and `vss_id` come from code and kind, not from the name. English and British both
 * get `/en` and `.en`, so tests have to compare names to tell them apart. The automatic track gets
 * `/enasr` and `asr.en`.
 */
const makeTrack = (languageCode: string, languageName: string, kind = '') =>
  new CaptionTrack({
    languageCode,
    languageName,
    kind,
    vss_id: `${kind}.${languageCode}`,
    url: `/${languageCode}${kind}`,
  });

const english = makeTrack('en', 'English');
const british = makeTrack('en', 'British');
const german = makeTrack('de', 'German');
const automatic = makeTrack('en', 'English', 'asr');

const applications: FakeApplication[] = [];
/**
 * Undefined until the first `startModule`, which therefore uses `?.`. Between tests it still holds
 * the previous, disposed module.
 */
let module: CaptionsModule;

beforeEach(() => {
  localStorage.clear();
  FakeRequest.sent = [];
  vi.stubGlobal('XMLHttpRequest', FakeRequest);
});
afterEach(() => {
  module.dispose();
  // `splice(0)` empties the shared list while handing out its items, so the next test starts with
  // none.
  for (const application of applications.splice(0)) application.dispose();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  vi.useRealTimers();
  localStorage.clear();
});

/** Opens a video in a new player, as on a new visit. */
function openVideo(
  args: PlayerArgs = {},
  tracks = [english, british, german, automatic],
  forced?: CaptionTrack,
): FakeApplication {
  const application = new FakeApplication(args);
  applications.push(application);
  const videoData = new VideoData(args);
  videoData.captionTracks = tracks;
  // The module reads the list in two places: `createSource` looks at the video data,
  // `haveSameCaptions` at the audio tracks. Both must be filled before `startModule`, because the
  // constructor already reads them.
  Object.assign(videoData.defaultAudioTrack, { captionTracks: tracks, forcedCaptionTrack: forced ?? null });
  application.players.mainPlayer.videoData = videoData;
  startModule(application);
  return application;
}

/** Replaces the module by a new one, as after an ad. */
function startModule(application: FakeApplication): void {
  module?.dispose();
  module = new CaptionsModule(new PlayerModuleApi(application));
  // Loads under the module's own condition, so `module.loaded` tells whether captions start by
  // themselves.
  if (module.shouldLoadOnCreate()) module.load();
}

/**
 * The option gives `{}` while there is no track to report, which becomes an empty string here.
 */
const getTrack = () => (module.applyOption('track') as { displayName?: string }).displayName ?? '';
const getLastUrl = () => FakeRequest.sent[FakeRequest.sent.length - 1]?.url ?? '';
/**
 * Answers the newest request with one cue from 0 to 9 seconds. `place` follows the times, where
 * WebVTT expects cue settings such as `line:5%`.
 */
const bringCaptions = (place = '') =>
  FakeRequest.sent[FakeRequest.sent.length - 1].answer(200, `WEBVTT\n\n00:00.000 --> 00:09.000 ${place}\nHello`);

test('the video keeps the track that the viewer chose; later ones know only that he wants captions', () => {
  openVideo();
  expect([module.loaded, FakeRequest.sent.length]).toEqual([false, 0]);
  // There is no source yet, so the toggle selects null. That loads the module, gets the list and
  // lets `chooseFirstTrack` pick English.
  module.toggleCaptions();
  expect([getTrack(), getLastUrl()]).toEqual(['English', '/en?fmt=srv1']);
  // The captions haven't arrived, so the choice isn't remembered.
  const application = openVideo();
  expect(module.loaded).toBe(false);
  module.toggleCaptions();
  module.applyOption('track', {
    languageCode: 'de',
    translationLanguage: { languageCode: 'fr', languageName: 'French' },
  });
  expect(getLastUrl()).toBe('/de?fmt=srv1&tlang=fr');
  bringCaptions();
  // The same video data gives the new module the exact choice, translation included. `openVideo`
  // below makes new video data, where the first track is English again.
  startModule(application);
  expect(getTrack()).toBe('German >> French');
  openVideo();
  expect(getTrack()).toBe('English');
  module.toggleCaptions();
  openVideo();
  expect(getTrack()).toBe('');
});

test('the chosen track stays when failures make the player load the video again, but not for the next video', () => {
  const application = openVideo();
  module.toggleCaptions();
  module.applyOption('track', {
    languageCode: 'de',
    translationLanguage: { languageCode: 'fr', languageName: 'French' },
  });
  bringCaptions();
  const { loading, players } = application;
  const seen = () => {
    const videoData = players.getMainVideoData();
    // Fresh track objects, as a reloaded video would bring them, so the former choice can't be
    // found by object identity.
    videoData.captionTracks = videoData.defaultAudioTrack.captionTracks = [english, makeTrack('de', 'German')];
    startModule(application);
    return getTrack();
  };
  for (let failure = 0; failure < 2; failure++) {
    loading.reloadVideo('network');
    expect(seen()).toBe('German >> French');
  }
  loading.loadVideoFromVars({ video_id: 'next' });
  expect(seen()).toBe('English');
});

test('captions that the viewer has switched off stay off after an ad, also where the page wants them', () => {
  const application = openVideo({ cc_load_policy: '1' });
  const seen = () => {
    startModule(application);
    return getTrack();
  };
  expect(seen()).toBe('English');
  // The refusal has to outlast the module, or `cc_load_policy` would switch captions on again.
  module.toggleCaptions();
  expect(seen()).toBe('');
  module.toggleCaptions();
  expect(seen()).toBe('English');
});

test('without a storage the choice lasts as long as the page', () => {
  const refuse = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('Full', 'QuotaExceededError');
  });
  openVideo();
  module.toggleCaptions();
  bringCaptions();
  openVideo();
  expect(getTrack()).toBe('English');
  refuse.mockRestore();
  module.reloadTrack();
  localStorage.clear();
  openVideo();
  expect(module.loaded).toBe(false);
});

test('a hint tells where to change the look, if there is a button for it, and leaves captions their place', () => {
  const application = openVideo();
  const root = application.rootView.element;
  const addCues = vi.spyOn(application.cueEvents, 'addCueRangesToPlayer');
  const choose = (languageCode: string, place?: string) => {
    module.applyOption('track', { languageCode });
    bringCaptions(place);
    // `onCaptionData` adds the fetched cues before the hint, so the last call holds the hint: its
    // window first, then its texts. Parts that aren't plain strings appear as `*`.
    const [window, ...texts] = addCues.mock.lastCall![0] as [CaptionWindowCue, ...CaptionTextCue[]];
    return [window.params.anchorPoint, texts.map(({ text }) => (typeof text === 'string' ? text : '*')).join('')];
  };
  module.load();
  expect(choose('de')).toEqual([0, 'German']);
  document.body.append(root);
  root.insertAdjacentHTML('beforeend', '<button class="zvp-settings-button">Settings</button>');
  // With the button in the page, the hint gets its second line. Captions placed at `line:5%` move
  // it from anchor point 0 to 3.
  expect(choose('en', 'line:5%')).toEqual([3, 'English\nClick * for settings']);
  root.remove();
});

test('captions for everybody show without a choice, and again when the viewer wants no others', () => {
  openVideo({ cc_lang_pref: 'de' }, [german, english], german);
  const seen = () => [getTrack(), getLastUrl().slice(0, 3)];
  // The request proves that German is fetched, yet the `track` option reports nothing, because
  // forced captions aren't the viewer's choice.
  expect(seen()).toEqual(['', '/de']);
  module.toggleCaptions();
  expect(seen()).toEqual(['English', '/en']);
  module.toggleCaptions();
  expect(seen()).toEqual(['', '/de']);
  module.applyOption('track', {});
  expect(seen()).toEqual(['', '/de']);
});

describe('the first track', () => {
  test.each<[string, PlayerArgs]>([
    ['English', {}],
    ['German', { cc_lang_pref: 'de' }],
    ['German', { keywords: 'zv:cc_default_lang=de' }],
    ['English', { cc_lang_pref: 'fr' }],
  ])('%s for %o', (name, args) => {
    // The policy makes the module load at once, so the name is its own pick. No track matches
    // `fr`, so that case ends at English.
    openVideo({ ...args, cc_load_policy: '1' });
    expect(getTrack()).toBe(name);
  });

  test('automatic captions only where nobody else has written any, or the viewer asks for some', () => {
    openVideo({ cc_load_policy: '1' }, [automatic]);
    expect(getTrack()).toBe('');
    module.toggleCaptions();
    expect(getTrack()).toMatch(/^English \(/);
  });
});

test('pages name a track by as much as they know of it', () => {
  openVideo();
  // Before loading there is no source to search, so the option does nothing and answers `{}`.
  expect(module.applyOption('track', { languageCode: 'de' })).toEqual({});
  module.load();
  const choose = (record: object) => {
    module.applyOption('track', record);
    return getTrack();
  };
  expect([{ languageCode: 'en' }, { languageCode: 'en', languageName: 'British' }, {}].map(choose)).toEqual([
    'English',
    'British',
    '',
  ]);
  const tracks = module.applyOption('tracklist', { includeAsr: true }) as { displayName: string }[];
  // What the list describes must lead back to the same track when a page passes it in again, the
  // automatic one included.
  expect(tracks.map(choose)).toEqual(tracks.map(({ displayName }) => displayName));
});

test('captions that the page has brought come back when the viewer wants them again', () => {
  const application = openVideo();
  vi.spyOn(module.config, 'isTrustedEmbedder', 'get').mockReturnValue(true);
  // `xmlTrack` is ignored as long as the module has no source, hence the load.
  module.load();
  const addCues = vi.spyOn(application.cueEvents, 'addCueRangesToPlayer');
  const getTexts = () => addCues.mock.calls.flatMap(([cues]) => cues.map((cue) => (cue as CaptionTextCue).text));
  module.applyOption('xmlTrack', { name: 'Ours', xml: '<a><text start="0" dur="9">Hello</text></a>' });
  expect(getTexts()).toContain('Hello');
  module.toggleCaptions();
  addCues.mockClear();
  // The text comes back from `pageDocuments`, so the list of requests stays empty.
  module.toggleCaptions();
  expect(getTexts()).toContain('Hello');
  expect(FakeRequest.sent).toEqual([]);
  module.applyOption('track', { languageCode: 'de' });
  expect(getLastUrl()).toBe('/de?fmt=srv1');
});

test('another sound brings its own list, and disturbs nothing where that is the same', () => {
  const play = (application: FakeApplication, changes: object) => {
    const { videoData } = application.players.mainPlayer;
    // The new track inherits from the default one, so fields that `changes` doesn't name compare
    // as equal in `haveSameCaptions`.
    const track = Object.assign(Object.create(videoData.defaultAudioTrack), changes);
    vi.spyOn(videoData, 'getAudioTrack').mockReturnValue(track);
    application.events.raiseApiEvent('onPlaybackAudioChange', 'English');
    return [getTrack(), (module.applyOption('tracklist') as object[]).length, FakeRequest.sent.length];
  };
  const application = openVideo({ cc_load_policy: '1' });
  // Three tracks, because the automatic one needs `includeAsr`. Nothing differs, so there is no
  // second request.
  expect(play(application, {})).toEqual(['English', 3, 1]);
  // English stays on although the new list holds only German, and it is fetched again.
  expect(play(application, { captionTracks: [german] })).toEqual(['English', 1, 2]);

  const silentApplication = openVideo();
  module.load();
  // The count runs on from the first application. This module is loaded but shows nothing, so it
  // takes the new list without fetching captions.
  expect(play(silentApplication, { captionTracks: [german] })).toEqual(['', 1, 2]);
  module.toggleCaptions();
  module.applyOption('track', {});
  // The toggle made the third request and the empty record refused captions, so the next list
  // brings no fourth.
  expect(play(silentApplication, { captionTracks: [english] })).toEqual(['', 1, 3]);
});

test.each([0, 429])('captions that were lost (%i) come later, unless nobody wants them any more', (status) => {
  openVideo();
  module.toggleCaptions();
  FakeRequest.sent[0].answer(status);
  window.dispatchEvent(new Event('online'));
  expect(FakeRequest.sent.map(({ url }) => url)).toEqual(['/en?fmt=srv1', '/en?fmt=srv1']);
  FakeRequest.sent[1].answer(0);
  // Switching off unloads the module, which cancels the source, so the second loss isn't made
  // good.
  module.toggleCaptions();
  window.dispatchEvent(new Event('online'));
  expect(FakeRequest.sent).toHaveLength(2);
});

test('silent captions are requested again, ever later, and the first answer counts; slow ones are left alone', () => {
  vi.useFakeTimers();
  const application = openVideo();
  const addCues = vi.spyOn(application.cueEvents, 'addCueRangesToPlayer');
  const abort = vi.spyOn(FakeRequest.prototype, 'abort');
  const countAfter = (seconds: number) => {
    vi.advanceTimersByTime(1000 * seconds);
    return FakeRequest.sent.length;
  };
  module.toggleCaptions();
  const [first] = FakeRequest.sent;
  // The first repeat comes after 15 seconds (14 + 1), the next 30 seconds later (29 + 1).
  expect([14, 1, 29, 1].map(countAfter)).toEqual([1, 2, 2, 3]);
  expect(abort.mock.contexts).toEqual([first]);
  // Browsers let a request wait for an earlier one of the same address.
  expect(new Set(FakeRequest.sent.map(({ url }) => url)).size).toBe(3);
  const [, second, third] = FakeRequest.sent;
  // Progress with an error status doesn't count as an answer, so both open requests go on.
  // Progress with status 200 decides for the second and aborts the third.
  Object.assign(third!, { status: 429 }).dispatchEvent(new Event('progress'));
  expect(abort.mock.contexts).toEqual([first]);
  Object.assign(second!, { status: 200 }).dispatchEvent(new Event('progress'));
  expect(abort.mock.contexts).toEqual([first, third]);
  // While data keeps arriving, two spans of 29 seconds bring no repeat.
  expect(countAfter(29)).toBe(3);
  second!.dispatchEvent(new Event('progress'));
  expect(countAfter(29)).toBe(3);
  second!.answer(200, 'WEBVTT\n\n00:00.000 --> 00:09.000\nHello');
  expect(addCues).toHaveBeenCalled();
  expect(countAfter(600)).toBe(3);

  module.applyOption('track', { languageCode: 'de' });
  module.toggleCaptions();
  expect(countAfter(600)).toBe(4);
});

test('a list of tracks that did not come is asked for again', () => {
  // The empty array of tracks makes `createSource` take the source that requests its list.
  openVideo({ ttsurl: 'https://www.zuvio.com/api/timedtext?hl=de_AT' }, []);
  module.toggleCaptions();
  expect(getLastUrl()).toContain('type=list');
  FakeRequest.sent[0].answer(503);
  // The source is still there but not listed, so loading again sends a second request for the
  // list.
  module.toggleCaptions();
  const [, request] = FakeRequest.sent;
  const list = '<l><track lang_code="fr" lang_translated="French" formats="1,3"/><target lang_code="it"/></l>';
  request.answer(200, list);
  expect([getTrack(), getLastUrl()]).toEqual(['French', expect.stringMatching(/type=track&lang=fr.*fmt=3/)]);
  expect(module.applyOption('translationLanguages')).toMatchObject([{ languageCode: 'it' }]);
});
