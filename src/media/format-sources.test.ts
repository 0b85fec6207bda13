/*
 * Checks which streams are kept as sources, in what order, and what the HLS playlist built from
 * them says. The promises involved call back synchronously when they are already settled, so the
 * tests read results on the next line without awaiting. Playlists are decoded from their data URLs
 * and compared line by line.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { createProgressiveFormatSources, FormatSource, selectPlayableFormatSources } from './format-sources';
import { buildHlsFormatSources, HlsPlaylistBuilder, parseHlsVariants } from './hls-playlist';
import { createFormatFromMimeType } from './media-format';
import { getSharedVideoElement } from './mime-support';

beforeEach(() => {
  // The spy sits on the shared element because that is the one the selection asks. Every type but
  // FLV counts as playable, so the results don't depend on the test environment.
  vi.spyOn(getSharedVideoElement(), 'canPlayType').mockImplementation((type) => (type.includes('flv') ? '' : 'maybe'));
});
afterEach(() => vi.restoreAllMocks());

const experiments = { isEnabled: () => false, getNumber: () => 0 };
const config = { experiments, rejectsUrlFormatSources: () => false };

describe('selectPlayableFormatSources', () => {
  // Each item of the list reads itag/quality/container, and the answer is the ids of the kept
  // sources in order.
  const select = (list: string, refuse = false) => {
    const sources = list.split(' ').map((item) => {
      const [itag, quality, container] = item.split('/');
      return new FormatSource(createFormatFromMimeType(`video/${container}`, quality, itag));
    });
    // This text would be returned if the promise settled any later than at once.
    let answer = 'nothing yet';
    selectPlayableFormatSources(sources, refuse).then(
      (playable) => (answer = playable.map(({ format }) => format.id).join()),
      () => (answer = 'rejected'),
    );
    return answer;
  };

  // The first playable source of a quality wins, but a WebM one gives way to any later one, even
  // to another WebM. `auto` comes before the fixed qualities, so 3 precedes 2 (highres) and 1
  // (small). A quality missing from the order, such as `light`, drops out although its type can be
  // played.
  test.each([
    ['1/medium/webm 2/medium/mp4', '2'],
    ['1/medium/mp4 2/medium/webm 3/medium/mp4', '1'],
    ['1/medium/webm 2/medium/webm', '2'],
    ['1/small/mp4 2/highres/mp4 3/auto/mp4 4/hd720/x-flv', '3,2,1'],
    ['1/light/mp4', 'rejected'],
    ['1/medium/x-flv', 'rejected'],
  ])('%s gives %s at once', (list, answer) => {
    expect(select(list)).toBe(answer);
  });

  test('refuses everything when told to', () => {
    expect(select('1/medium/mp4', true)).toBe('rejected');
  });
});

test('a progressive source takes the extra parameters and moves to its fallback', () => {
  const entries = [
    { url: 'https://media.example/videoplayback?id=1', type: 'video/mp4', quality: 'large', itag: '44' },
    { url: 'https://r1.zuviovideo.com/videoplayback?id=1', type: 'video/mp4', quality: 'medium', itag: '18' },
  ];
  let sources: FormatSource[] = [];
  createProgressiveFormatSources(config, false, entries, { cpn: 'abc' }).then((playable) => (sources = playable));
  // The first entry is skipped because of its host, although its quality is higher.
  expect(sources).toHaveLength(1);
  expect(sources[0].getSourceUrlHandle()?.url).toBe('https://r1.zuviovideo.com/videoplayback?id=1&cpn=abc');
  sources[0].switchToFallback();
  // The same source object now gives a different address; no new source is created.
  expect(sources[0].getSourceUrlHandle()?.url).toContain('cmo=pf=1');
});

describe('the HLS playlist', () => {
  const audioEntry = { itag: '234', url: '/a', bitrate: '128000', type: 'audio/mp4; codecs="mp4a"' };
  // The distinct address and track id keep the audio tracks apart, although they share one itag.
  const makeAudio = (id: string, name: string, isDefault = '') => ({
    ...audioEntry,
    url: `/a-${id}`,
    audio_track_id: id,
    name,
    is_default: isDefault,
  });
  // `audio_itag` ties the video to `audioEntry`, whose itag is the GROUP-ID in the playlist.
  const makeVideo = (itag: string, bitrate: number, more = {}) => ({
    itag,
    url: `/v${itag}`,
    type: 'video/mp4; codecs="avc1"',
    width: '1280',
    height: '720',
    fps: '30',
    bitrate: String(bitrate),
    audio_itag: '234',
    ...more,
  });
  const variantsOf = (entries: Record<string, unknown>[]) => Array.from(parseHlsVariants(entries).values()).flat();
  // Everything after the first comma of the data URL is the percent-encoded playlist. Later commas
  // belong to its text.
  const read = (dataUrl: string) => decodeURIComponent(dataUrl.slice(dataUrl.indexOf(',') + 1)).split('\n');

  test('starts with the best variant that fits the first bitrate', () => {
    // The index becomes the itag and the address: /v0 has 4,000,000 bits per second, /v1 500,000,
    // /v2 2,000,000 and /v3 1,000,000.
    const videos = variantsOf([4e6, 5e5, 2e6, 1e6].map((bitrate, index) => makeVideo(String(index), bitrate)));
    // BANDWIDTH covers picture and sound: 1,000,000 + 128,000 = 1,128,000.
    const lines = read(new HlsPlaylistBuilder(variantsOf([audioEntry]), videos, 'n1', false).buildMasterPlaylist());
    expect(lines.slice(0, 5)).toEqual([
      '#EXTM3U',
      '#EXT-X-INDEPENDENT-SEGMENTS',
      '#EXT-X-MEDIA:TYPE=AUDIO,NAME="audio",DEFAULT=YES,AUTOSELECT=YES,GROUP-ID="234",URI="/a?cpn=n1"',
      '#EXT-X-STREAM-INF:BANDWIDTH=1128000,CODECS="avc1,mp4a",RESOLUTION=1280x720,AUDIO="234",CLOSED-CAPTIONS=NONE',
      '/v3?cpn=n1',
    ]);
    // After the starting variant, the others follow by rising bitrate, whatever their order in the
    // input.
    expect(lines.filter((line) => line.startsWith('/'))).toEqual([
      '/v3?cpn=n1',
      '/v1?cpn=n1',
      '/v2?cpn=n1',
      '/v0?cpn=n1',
    ]);
  });

  test.each([
    ['default', '1'],
    ['first, where none is the default,', ''],
  ])('lists the %s audio track, then the chosen one', (_, isDefault) => {
    const audio = variantsOf([makeAudio('en.4', 'English', isDefault), makeAudio('fr.4', 'French')]);
    const builder = new HlsPlaylistBuilder(audio, [], '', false);
    // Without videos, only audio lines follow the two header lines. The array has one element, so
    // the French track must not be listed yet.
    expect(read(builder.buildMasterPlaylist()).slice(2)).toEqual([
      expect.stringContaining('LANGUAGE="en",NAME="English",DEFAULT=YES'),
    ]);
    // The same builder reads the choice anew on each build, so the second playlist differs from
    // the first.
    builder.selectedAudioTrackId = 'fr.4';
    expect(read(builder.buildMasterPlaylist()).slice(2)).toEqual([
      expect.stringContaining('LANGUAGE="fr",NAME="French",DEFAULT=YES'),
    ]);
  });

  test('no text of the list adds lines or attributes of its own', () => {
    const audio = variantsOf([
      makeAudio('en', 'x"\n#EXT-X-KEY:METHOD=NONE,URI="y', '1'),
      { ...audioEntry, url: '/a\n#EXTINF:1' },
    ]);
    const lines = read(new HlsPlaylistBuilder(audio, [], '', false).buildMasterPlaylist());
    // Two header lines and one audio line: the line breaks in the name and the address start no
    // line of their own.
    expect(lines).toHaveLength(3);
    // Four quoted attributes have eight quotation marks. The two in the name would make it ten if
    // they were kept.
    expect(lines[2].match(/"/g)).toHaveLength(8);
  });

  test('gives one source for each quality and an automatic one, without video whose audio is missing', () => {
    vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue('Mozilla/5.0 (iPhone; CPU iPhone OS 12_0 like Mac OS X)');
    const entries = [
      makeVideo('300', 3e6),
      makeVideo('95', 1e6, { audio_itag: '9' }),
      makeVideo('96', 2e6),
      audioEntry,
    ];
    let ids: string[] = [];
    buildHlsFormatSources(config, false, entries, 0, '').then(
      (sources) => (ids = sources.map(({ format }) => format.id)),
    );
    // 95 is dropped because no entry has its audio itag 9. 300 and 96 have the same picture size,
    // and one of them remains. 93 is in no entry: it is the automatic source.
    expect(ids).toEqual(['93', '96']);
  });
});
