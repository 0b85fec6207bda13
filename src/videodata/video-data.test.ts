/*
 * Checks how a video's data object turns player arguments into fields, and what later passes over
 * the same object keep, replace or merge. The tests build a fresh object from a few arguments and
 * compare selected fields. The first group covers the argument passes themselves, malformed input
 * included. The later tests follow the data onward: into the duration of a live stream, the events
 * of an update, keyword lookup, values for reports, and the nodes made from formatted text.
 */
import { afterEach, describe, expect, test, vi } from 'vitest';
import { parseQueryString } from '../base/net/query-strings';
import { createManifestFromFormats } from '../media/manifest/adaptive-formats';
import { SegmentRecord } from '../media/segments/segment-index';
import type { PlayerArgs } from './argument-parsers';
import { formattedTextToPlainText, renderFormattedText } from './formatted-text';
import { PlayerConfig } from './player-config';
import { sampleVideoInfo } from './sample-video-info';
import { VideoData } from './video-data';

afterEach(() => vi.restoreAllMocks());

describe('a data pass', () => {
  // Each row pairs the arguments with the fields they must produce in a single pass. For example,
  // a start of 30 also moves the clip's start to 30, but with `resume` or live playback the clip
  // still begins at 0.
  test.each<[PlayerArgs, Partial<VideoData>]>([
    [{ start: '30' }, { startSeconds: 30, initialStartSeconds: 30, clipStart: 30 }],
    [
      { start: '30', resume: '1' },
      { startSeconds: 30, clipStart: 0 },
    ],
    [
      { start: '30', live_playback: '1' },
      { startSeconds: 30, clipStart: 0 },
    ],
    [{ end: '0' }, { endSeconds: 0, clipEnd: 0 }],
    [{ start: '-3' }, { startSeconds: 0, initialStartSeconds: 0, clipStart: 0 }],
    [
      { start: 'abc', end: '' },
      { startSeconds: 0, clipStart: 0, clipEnd: Infinity },
    ],
    [{ hlsdvr: '1' }, { isLiveDvr: true }],
    [{ hlsdvr: 'true' }, { isLiveDvr: false }],
    [{ latency_class: 'FASTEST' }, { latencyClass: 'UNKNOWN' }],
    [{ video_id: '', videoId: 'abc' }, { videoId: 'abc' }],
    [{ pzv_billable_url: 'https://elsewhere.example/sitead/conversion' }, { pzvBillableUrl: undefined }],
    [
      { ad_module: '', ad_preroll: '1', zpc_module: 'x' },
      { adModule: true, requiredModules: ['ad', 'zpc'] },
    ],
    [{ intro_start_ms: '5' }, { introStartMs: NaN }],
    [{ fflags: 'enable_spherical_quellin=true' }, { sphericalEnabledByFlags: true }],
  ])('reads %o', (args, fields) => {
    expect(new VideoData(args)).toMatchObject(fields);
  });

  test('adds to what is known, but fills some fields anew', () => {
    const video = new VideoData({
      start: '30',
      latency_class: 'LOW',
      autoplay: '1',
      muted: '1',
      plid: 'p',
      ad_query_id: 'q',
      dash: '0',
      iv_load_policy: '3',
      session_data: 'feature=first',
      cc_lang_pref: 'de',
    });
    // Kept to show that the second pass doesn't draw a new nonce.
    const nonce = video.clientPlaybackNonce;
    expect(nonce).toHaveLength(16);

    video.setData({
      start: '50',
      autoplay: '',
      iv_load_policy: '4',
      session_data: 'feature=second',
      cc_lang_pref: 'fr',
    });
    // The start stays 30 although the second call says 50, and an empty `autoplay` doesn't switch
    // autoplay off. The mute state, playback ID and ad query ID are different: the second call
    // leaves out their arguments, so they fall back to false, undefined and null. The session data
    // is replaced as a whole, while the feature read from it first remains.
    expect(video).toMatchObject({
      clientPlaybackNonce: nonce,
      startSeconds: 30,
      latencyClass: 'LOW',
      isAutoplay: true,
      dashDisabled: true,
      ivLoadPolicy: 3,
      ccLangPref: 'de',
      sessionFeature: 'first',
      sessionData: { feature: 'second' },
      isForcedMute: false,
      playbackId: undefined,
      adQueryId: null,
      dniColor: '#cc181e',
    });
  });

  test('prefers the player response to plain arguments', () => {
    const video = new VideoData({
      video_id: 'fromArgs',
      iv_ads_only: '1',
      raw_player_response: {
        videoDetails: { videoId: 'fromResponse' },
        annotations: [
          { playerAnnotationsUrlsRenderer: { invideoUrl: '//www.zuvio.com/notes', loadPolicy: 'BY_REQUEST' } },
        ],
        interstitialPods: [
          {
            interstitials: [{ playerVars: 'video_id=intro' }, {}],
            podConfig: { playbackPlacement: 'INTERSTITIAL_PLAYBACK_PLACEMENT_PRE' },
          },
        ],
      },
    });
    // A pass without arguments must not undo what the response has supplied.
    video.setData({});
    // The response's `BY_REQUEST` gives policy 3 and outweighs `iv_ads_only`. An interstitial
    // without player variables becomes an empty object, so the pod keeps its length.
    expect(video).toMatchObject({
      videoId: 'fromResponse',
      invideoUrl: `${location.protocol}//www.zuvio.com/notes`,
      annotationsAdsOnly: false,
      ivLoadPolicy: 3,
      preInterstitials: [{ is_zvo_interstitial: true, video_id: 'intro' }, {}],
    });
  });

  test('survives hostile arguments and keeps the good ones', () => {
    const wrongTypes: PlayerArgs = {};
    const names =
      'video_id list start end length_seconds adaptive_fmts url_encoded_fmt_stream_map hls_formats rvs ttsurl';
    for (const name of `${names} keywords caption_tracks caption_audio_tracks dashmpd fflags iurl`.split(' ')) {
      wrongTypes[name] = { nested: [1] };
    }
    // These cover broken JSON, valid JSON of the wrong shape, percent signs that can't be decoded,
    // and numbers too large for a double: both "1e999" and 400 nines would convert to Infinity.
    const hostile: PlayerArgs[] = [
      wrongTypes,
      { player_response: '{"broken' },
      { player_response: '[]' },
      { raw_player_response: { annotations: 5, captions: { playerCaptionsTracklistRenderer: { captionTracks: 7 } } } },
      { raw_player_response: { interstitialPods: [null], videoDetails: 'x', storyboards: 1, chapterMarkers: null } },
      { adaptive_fmts: 'itag=%ZZ,type=x', rvs: '%', session_data: '%E0%A4%A', adpings: '%', fflags: '%' },
      { adaptive_fmts: 'itag=999999&type=video/unknown&size=axb&init=9-1&url=x', length_seconds: '1e999' },
      { start: '9'.repeat(400), keywords: ','.repeat(10_000), zpc_offer_button_formatted_text: '{' },
    ];
    for (const args of hostile) {
      const video = new VideoData({ title: 'Still here', ...args });
      // Sends the same arguments through the update without reload as well, because it reads them
      // by another path than the constructor.
      video.updateData(args, false);
      expect(video.title).toBe('Still here');
      // The sum is finite only if both numbers are, so one check catches NaN and Infinity in
      // either.
      expect(Number.isFinite(video.startSeconds + video.getDuration())).toBe(true);
      expect(video.getStoryboard()).toBeNull();
    }
  });
});

test('a live stream reaches as far as its newest segment', () => {
  const video = new VideoData({ live_playback: '1', length_seconds: '60' });
  const format = { itag: '140', type: 'audio/mp4; codecs="mp4a.40.2"', url: '/videoplayback' };
  const manifest = createManifestFromFormats([format], 0, true);
  video.setVideoManifest(manifest);
  // Without segments the duration is 0. The 60 seconds from the arguments don't count for a live
  // stream.
  expect(video.getDuration()).toBe(0);
  // The segment starts at 28 seconds and lasts 4, so the stream can be played from 28 up to 32.
  manifest.addSegmentToStreams(new SegmentRecord(7, 28, 4, 0, ''), false);
  expect([video.getSeekableStart(), video.getDuration()]).toEqual([28, 32]);
});

test('an update without reload merges the response and keeps playing', () => {
  const video = new VideoData(parseQueryString(sampleVideoInfo));
  const { manifest } = video;
  const events: string[] = [];
  video.subscribe('dataupdated', () => events.push('dataupdated'));
  video.subscribe('dataloaded', () => events.push('dataloaded'));
  const captions = { playerCaptionsTracklistRenderer: { captionTracks: [] } };
  // The length is given to show that it is ignored here, and the empty `videoDetails` to show that
  // merging doesn't wipe the known video ID.
  video.updateData({ title: 'New', length_seconds: '5', raw_player_response: { captions, videoDetails: {} } }, false);

  // `dataloaded` must not appear, since it announces newly loaded data rather than changed
  // descriptions.
  expect(events).toEqual(['dataupdated']);
  expect(video).toMatchObject({ title: 'New', lengthSeconds: 62, captionTracks: [], playerArgs: { title: 'New' } });
  expect(video.manifest).toBe(manifest);
  expect(video.playerResponse).toMatchObject({ captions, videoDetails: { videoId: 'sampleVideo' } });
});

test('keywords with one "=" have a value', () => {
  // "a=b=c" has two equals signs, so the whole word becomes a key with the value true. "empty="
  // has one, so its value is the empty text.
  const video = new VideoData({ keywords: 'zv:stretch=16:9,word,a=b=c,empty=' });
  expect(video.keywords).toEqual({ 'zv:stretch': '16:9', word: true, 'a=b=c': true, empty: '' });
  // A keyword without a value is stored as true and therefore reads as null. "constructor" guards
  // against finding a member that plain objects inherit.
  expect(['zv:stretch', 'word', 'empty', 'constructor'].map((key) => video.getKeywordValue(key))).toEqual([
    '16:9',
    null,
    '',
    null,
  ]);
});

test('reports tell ads, autoplay and loudness apart', () => {
  const config = new PlayerConfig({ video_id: 'content', fflags: 'html5_default_ad_gain=0.5' });
  expect(config.pageType).toBe('detailpage');
  const video = new VideoData({ video_id: 'v', relative_loudness: '6' });
  // Six decibels too loud means a gain of 10^(-6/20), about 0.501.
  expect(video.getLoudnessGain(config)).toBeCloseTo(0.501, 3);
  expect(video.isAutoplayPlayback(config)).toBe(false);
  video.setData({ reload_count: '1', relative_loudness: '-6' });
  // A video that is too quiet isn't amplified: the gain stops at 1.
  expect(video.getLoudnessGain(config)).toBe(1);
  expect(video.isAutoplayPlayback(config)).toBe(true);

  const ad = new VideoData({ video_id: 'ad' });
  ad.adFormat = '2_1';
  // The ad has no loudness of its own here, so its gain is the 0.5 from the config's flag. The
  // content's ID also comes from the config.
  expect([ad.getPageType(config), ad.getContentVideoIdForAd(config), ad.getLoudnessGain(config)]).toEqual([
    'adunit',
    'content',
    0.5,
  ]);
  // With this format the ad reports the page type of the config instead of "adunit".
  ad.adFormat = '1_5';
  expect(ad.getPageType(config)).toBe('detailpage');
});

test('formatted text becomes nodes, and links never run scripts', () => {
  const endpoint = (url: string) => ({ urlEndpoint: { url, target: 'TARGET_NEW_WINDOW' } });
  const link = renderFormattedText({
    runs: [{ text: 'Go', bold: true, navigationEndpoint: endpoint('https://www.zuvio.com/') }, { text: '' }],
  }) as HTMLAnchorElement;
  // The second run has no text and leaves no trace in the markup.
  expect(link.outerHTML).toBe('<a href="https://www.zuvio.com/" target="_blank"><b>Go</b></a>');

  const unsafe = renderFormattedText({
    runs: [{ text: '<i>', navigationEndpoint: endpoint('javascript:alert(1)') }],
  }) as HTMLAnchorElement;
  // Reads the protocol from the anchor, where the URL has already been parsed, instead of
  // comparing the attribute's text.
  expect(unsafe.protocol).not.toBe('javascript:');
  expect(formattedTextToPlainText({ runs: [{ text: 'a' }, { text: 'b', italics: true }] })).toBe('ab');
});
