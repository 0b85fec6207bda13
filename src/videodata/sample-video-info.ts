/*
 * Builds one query string with further encoded data inside it: each adaptive format is a query
 * string of its own, these are joined with commas, and the captions are JSON. A reader therefore
 * has to decode the outer layer first, then each value in its own way.
 */
import { buildQueryString } from '../base/net/query-strings';

/** For tests: the service's answer about a video, in the shape and encoding that the service sends. */

const ladder = [
  ['137', '1920x1080', '1080p', 'avc1.640028', 2_400_000],
  ['136', '1280x720', '720p', 'avc1.4d401f', 1_200_000],
  ['135', '854x480', '480p', 'avc1.4d401e', 600_000],
  ['134', '640x360', '360p', 'avc1.4d401e', 300_000],
] as const;

const url = (itag: string) => `https://r1.zuviovideo.com/videoplayback?id=sample&itag=${itag}`;
const ranges = { clen: 900_000, lmt: 1_500_000_000_000_000, init: '0-740', index: '741-1200' };

/**
 * The audio entry has no size, frame rate or quality label. Its `audio_track_id` must stay equal
 * to the `audioTrackId` in `playerResponse`.
 */
const adaptiveFormats = [
  ...ladder.map(([itag, size, label, codec, bitrate]) => ({
    url: url(itag),
    itag,
    type: `video/mp4; codecs="${codec}"`,
    bitrate,
    size,
    fps: 30,
    quality_label: label,
    ...ranges,
  })),
  {
    url: url('140'),
    itag: '140',
    type: 'audio/mp4; codecs="mp4a.40.2"',
    bitrate: 128_000,
    ...ranges,
    name: 'English',
    audio_track_id: 'en.0',
    isDefault: '1',
  },
];

/**
 * Carries no size of its own: 640x360 stands in `fmt_list` below, under the same itag 18.
 */
const progressiveFormat = { url: url('18'), itag: '18', type: 'video/mp4; codecs="avc1.42001E"', quality: 'medium' };

const captionUrl = (language: string) => `https://www.zuvio.com/api/timedtext?lang=${language}`;

/**
 * The audio track refers to captions by their position in `captionTracks`, so index 2 makes French
 * the default. Adding or moving a track shifts these numbers.
 */
const playerResponse = {
  videoDetails: { videoId: 'sampleVideo' },
  captions: {
    playerCaptionsTracklistRenderer: {
      captionTracks: [
        { baseUrl: 'https://elsewhere.example/de', languageCode: 'de', name: { simpleText: 'German' }, vssId: '.de' },
        { baseUrl: captionUrl('en'), languageCode: 'en', name: { runs: [{ text: 'English' }] }, vssId: '.en' },
        { baseUrl: captionUrl('fr'), languageCode: 'fr', name: { simpleText: 'French' }, vssId: '.fr' },
      ],
      audioTracks: [
        { audioTrackId: 'en.0', captionTrackIndices: [0, 1, 2], defaultCaptionTrackIndex: 2, visibility: 'ON' },
      ],
      translationLanguages: [{ languageCode: 'it', languageName: { simpleText: 'Italian' } }],
    },
  },
};

/**
 * The title's "&" and "%" have a meaning in query strings, so it only comes back whole if it is
 * escaped and decoded correctly.
 */
export const sampleVideoInfo = buildQueryString({
  status: 'ok',
  video_id: 'sampleVideo',
  title: 'Clock & numbers, 100 %',
  author: 'Zuvio',
  length_seconds: '62',
  adaptive_fmts: adaptiveFormats.map(buildQueryString).join(','),
  url_encoded_fmt_stream_map: buildQueryString(progressiveFormat),
  fmt_list: '18/640x360/9/0/115',
  player_response: JSON.stringify(playerResponse),
});
