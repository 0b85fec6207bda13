/*
 * Runs the format loader on sample player arguments and checks which formats a video ends up with.
 * Most checks compare itags, because each source of formats leaves its own: 137 to 134 come from
 * the adaptive formats, 18 from the plain file, and 0 is the placeholder stream. The tests change
 * one argument, global or device setting at a time, so that the loader falls through to a later
 * source or rejects. The last groups skip loading and work on manifests: when they are fetched,
 * when they are replaced, and how loaded streams move to the addresses of a newer one.
 */
import { afterEach, describe, expect, test, vi } from 'vitest';
import { parseQueryString } from '../base/net/query-strings';
import { setManifestReaders } from '../media/manifest/manifest-readers';
import { readMpd, readPeriod } from '../media/manifest/mpd-parser';
import { StreamManifest } from '../media/manifest/stream-manifest';
import type { SegmentListRepresentation } from '../media/representations/segment-list';
import type { PlayerArgs } from './argument-parsers';
import { renewManifest } from './format-loading';
import { PlayerConfig } from './player-config';
import { sampleVideoInfo } from './sample-video-info';
import { VideoData } from './video-data';

// Registered at module level, so that the readers are in place before any test below parses a
// manifest.
setManifestReaders({ readMpd, readPeriod });

/**
 * Builds a new video for each call, so no formats or tracks carry over between loads. The promise
 * rejects if no source has playable formats; otherwise the video is returned for its state to be
 * inspected.
 */
async function load(args: PlayerArgs, config = new PlayerConfig(), isAirPlayActive = false): Promise<VideoData> {
  const video = new VideoData(args);
  await video.loadVideoFormats(config, isAirPlayActive);
  return video;
}

const sampleArgs = () => parseQueryString(sampleVideoInfo);
/**
 * Gives undefined, not an empty list, while the video has no format set.
 */
const itags = (video: VideoData) => video.formatSet?.videoInfos.map((format) => format.id);

// The stubbed media source globals would otherwise stay in place and change which source later
// tests load from.
afterEach(() => {
  vi.unstubAllGlobals();
});

describe('the formats of the sample', () => {
  test('come as the whole ladder, with the captions of the audio track', async () => {
    const video = await load(sampleArgs());
    expect(itags(video)).toEqual(['137', '136', '135', '134']);
    expect(video.getDuration()).toBe(62);
    expect(video.isReadyToPlay()).toBe(true);

    // The first caption track was left out, because its address is untrusted. The audio track must still get the
    // captions of the right languages.
    const [track] = video.getAvailableAudioTracks();
    expect(track.captionTracks.map((captions) => captions.languageCode)).toEqual(['en', 'fr']);
    expect(track.defaultCaptionTrack?.languageCode).toBe('fr');
    expect(track.captionVisibility).toBe('ON');
    expect(video.defaultAudioTrack.captionTracks).toHaveLength(2);

    video.audioFormat = video.formatSet?.audioInfos[0];
    expect(video.getAudioTrack()).toBe(track);
    // The chosen track stays when the video is loaded again, and when its formats are replaced.
    const reloaded = await load({ ...sampleArgs(), audio_track_id: track.languageInfo.id });
    // Compares by content, since the second load built its own track objects.
    expect(reloaded.getAudioTrack()).toEqual(track);
    reloaded.audioFormat = video.formatSet?.videoInfos[0];
    expect(reloaded.getAudioTrack()).toEqual(track);
    // Removing only the key leaves the formats otherwise usable but without a track id, so the
    // track falls back to the id "und".
    const withoutIds = String(sampleArgs().adaptive_fmts).replace(/audio_track_id=/g, '');
    expect((await load({ ...sampleArgs(), adaptive_fmts: withoutIds })).getAudioTrack().id).toBe('und');
  });

  // Both cases make usesMediaSource() false. The sources that need a manifest then reject, and the
  // loader reaches the progressive file 18.
  test.each<[string, PlayerArgs, boolean]>([
    ['media source extensions are refused', { dash: '0' }, false],
    ['AirPlay takes the picture', {}, true],
  ])('are played by address when %s', async (_, args, isAirPlayActive) => {
    const video = await load({ ...sampleArgs(), ...args }, new PlayerConfig(), isAirPlayActive);
    expect(itags(video)).toEqual(['18']);
    expect(video.formatSet?.videoInfos[0].video).toMatchObject({ width: 640, height: 360 });
    // The media element requests this address by itself, so the nonce has to be part of the
    // address already.
    expect(video.formatSources?.[0].getSourceUrlHandle()?.url).toContain(`cpn=${video.clientPlaybackNonce}`);
  });

  // The HLS entry in the second case is not playable itself. Its presence alone turns the adaptive
  // formats down, and the loader goes on to file 18.
  test.each<[PlayerArgs, string[]]>([
    [{}, ['137', '136', '135', '134']],
    [{ hls_formats: 'url=x' }, ['18']],
  ])('with %o go to a managed media source only where AirPlay would not be lost', async (args, expected) => {
    // Must come before the next stub: it borrows the real MediaSource, which is undefined
    // afterwards.
    vi.stubGlobal('ManagedMediaSource', MediaSource);
    vi.stubGlobal('MediaSource', undefined);
    expect(itags(await load({ ...sampleArgs(), ...args }))).toEqual(expected);
  });

  test('leave out one whose address leads elsewhere', async () => {
    const args = sampleArgs();
    // A string pattern replaces the first match only, so just 137 loses its host and the other
    // three formats remain.
    const formats = String(args.adaptive_fmts).replace('r1.zuviovideo.com', 'elsewhere.example');
    expect(itags(await load({ ...args, adaptive_fmts: formats }))).toEqual(['136', '135', '134']);
  });

  const ladder = ['137', '136', '135', '134'];
  const unplayable = (formats: string) => formats.replace('mp4a.40.2', 'mp4a.99');
  // Returns an edit function for the table below. Formats are separated by commas, and join()
  // without an argument puts commas back between those that are left.
  const without = (kind: string) => (formats: string) =>
    formats
      .split(',')
      .filter((format) => !format.includes(`type=${kind}`))
      .join();

  // Each row holds a name, an edit of the adaptive formats, further arguments, device settings,
  // and the expected picture and sound ids. The order of sources decides the rows: a manifest with
  // no audio stream gets its placeholder before file 18 is tried, so the ladder wins. With an
  // audio stream that can't be decoded, file 18 comes first, and a placeholder is added only in
  // the last attempt, when the file map is empty.
  test.each<[string, (formats: string) => string, PlayerArgs, PlayerArgs, string[], string[]]>([
    ['a device without a display', String, {}, { deviceHasDisplay: '0' }, ['0'], ['140']],
    ['a video without sound, also beside a file', without('audio'), {}, {}, ladder, ['0']],
    ['sound that the device lacks', unplayable, { url_encoded_fmt_stream_map: '' }, {}, ladder, ['0']],
    ['such sound, but a file that has it', unplayable, {}, {}, ['18'], []],
    ['sound alone', without('video'), { url_encoded_fmt_stream_map: '' }, {}, ['0'], ['140']],
  ])('have a placeholder for what is missing: %s', async (_, edit, args, device, pictures, sounds) => {
    const config = new PlayerConfig(device);
    const all = sampleArgs();
    const video = await load({ ...all, adaptive_fmts: edit(String(all.adaptive_fmts)), ...args }, config);
    // Loads a second time on the same manifest, which may already hold the placeholder. The result
    // must not change, nor may a second placeholder appear.
    await video.loadVideoFormats(config, false);
    expect([itags(video), video.formatSet?.audioInfos.map(({ id }) => id)]).toEqual([pictures, sounds]);
  });
});

// One case has no formats at all, the other has an unknown type and a broken escape in the file's
// address. Both must end in a rejection, not in an empty format set.
test.each<PlayerArgs>([{}, { adaptive_fmts: 'itag=1&type=video/unknown&url=x', url_encoded_fmt_stream_map: 'url=%' }])(
  'nothing playable in %o rejects',
  async (args) => {
    await expect(load({ video_id: 'v', ...args })).rejects.toBeDefined();
  },
);

// Checks the state right after construction. The sample's adaptive formats are present, yet no
// manifest is built from them, and the manifest address already carries the nonce.
test('a live video waits for its manifest', () => {
  const video = new VideoData({ ...sampleArgs(), live_playback: '1', dashmpd: 'https://www.zuvio.com/mpd' });
  expect(video.manifest).toBeUndefined();
  expect(video.needsManifestFetch).toBe(true);
  expect(video.dashManifestUrl).toBe(`https://www.zuvio.com/mpd?cpn=${video.clientPlaybackNonce}`);
});

test('a manifest whose streams were replaced no longer refreshes itself', () => {
  const fetched = new StreamManifest();
  const [stream] = new VideoData(sampleArgs()).manifest?.getStreamList() ?? [];
  fetched.addStream(stream);
  const video = new VideoData({ video_id: 'v' });
  // Set before onManifestLoaded, which applies it. As the streams are replaced, the video gets a
  // manifest of its own and the fetched one is disposed.
  video.zenicastStreamRewrite = () => stream;
  video.onManifestLoaded(fetched);
  expect([fetched.isDisposed(), video.manifest?.isDisposed()]).toEqual([true, false]);
});

describe('streams of a fetched manifest', () => {
  // Puts a host into the same segment text, so that two manifests can differ in their addresses
  // alone. The response is a partial object with nothing but its text.
  const makeManifest = (host: string, segments: string) => {
    const manifest = new StreamManifest();
    manifest.parseManifestResponse({
      responseText: `<MPD xmlns:zv="http://zuvio.com/zv/2012/10/10"><Period><AdaptationSet mimeType="video/mp4">
        ${segments.replace(/HOST/g, `https://${host}.zuviovideo.com`)}</AdaptationSet></Period></MPD>`,
    } as XMLHttpRequest);
    return manifest;
  };
  const makeVideo = (manifest: StreamManifest) => {
    const video = new VideoData({ video_id: 'v' });
    video.setVideoManifest(manifest);
    return video;
  };
  // A single file is recognised by its index range and content length, here 10-19 and 900.
  const file = `<Representation id="137"><BaseURL zv:contentLength="900">HOST/videoplayback</BaseURL>
    <SegmentBase indexRange="10-19"><Initialization range="0-9"/></SegmentBase></Representation>`;
  // The timeline entry repeats once, which makes two segments of 5 units, one for each SegmentURL.
  // The list therefore ends at 10, and that end time is what renewManifest compares.
  const list = `<Representation id="137"><BaseURL>HOST/videoplayback</BaseURL><SegmentList>
    <Initialization sourceURL="HOST/sq/0"/><SegmentTimeline><S d="5" r="1"/></SegmentTimeline>
    <SegmentURL media="HOST/sq/1"/><SegmentURL media="HOST/sq/2"/></SegmentList></Representation>`;

  test('go on at the addresses of a newer one, and so does each segment', () => {
    const [single, listed] = [file, list].map((segments) => {
      const video = makeVideo(makeManifest('r1', segments));
      expect(renewManifest(video, makeManifest('r2', segments))).toBe(true);
      return video.manifest!.streams['137'];
    });
    expect(single.urlFallback.primary.getMediaUrlHost()).toBe('r2.zuviovideo.com');
    // Segment numbers count from 0 in the index, so segment 1 is the second SegmentURL, sq/2. The
    // header request covers the initialization address sq/0.
    const requests = [...listed.getHeaderRequests(0), (listed as SegmentListRepresentation).buildSegmentRequest(1)];
    const url = 'https://r2.zuviovideo.com/sq';
    expect(requests.map(({ urlText }) => urlText)).toEqual([`${url}/0`, `${url}/2`]);
  });

  // Each row makes the compared descriptions differ: no stream 137, length 901 against 900, an end
  // at 8 against 10, or a file's range against a list's end time.
  test.each([
    ['lacks one', file, file.replace('137', '136')],
    ['has another file', file, file.replace('900', '901')],
    ['has other segments', list, list.replace('d="5"', 'd="4"')],
    ['has a list in place of a file', file, list],
  ])('stay as they are when the newer one %s', (_, segments, newerSegments) => {
    const video = makeVideo(makeManifest('r1', segments));
    expect(renewManifest(video, makeManifest('r2', newerSegments))).toBe(false);
    // The old host proves that a refused renewal left the address untouched.
    expect(video.manifest!.streams['137'].urlFallback.primary.getMediaUrlHost()).toBe('r1.zuviovideo.com');
  });
});
