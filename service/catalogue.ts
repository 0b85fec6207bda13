import { readFileSync } from 'node:fs';
import path from 'node:path';
import { adExtraSamples } from './ads/ad-extras';
import { adKindSamples } from './ads/ad-kinds';
import { type AdOptions, adSamples } from './ads/ad-samples';
import { adSourceSamples } from './ads/ad-source-samples';
import { identitySamples } from './ads/identity';
import { pageAdSamples } from './ads/page-ads';
import { type CaptionOptions, captionSamples } from './captions';
import { cardSamples } from './card-samples';
import { channelSamples } from './channel-samples';
import { endscreenSamples } from './endscreen-samples';
import { getRealBitrate, makeLadderSamples } from './ladders/ladder-samples';
import { listedVideos } from './lists';
import { LiveEvent, makeLiveSamples } from './live-samples';
import { LiveSource, SEGMENT_SECONDS } from './live-source';
import { addGermanTrack, menuSamples } from './menu-samples';
import { noteSamples } from './note-samples';
import { overlaySamples, suggestedVideos } from './overlay-samples';
import { tvSamples } from './screens/tv-player';
import { watchLaterSamples } from './watch-later';

export interface AdaptiveFormat {
  itag: number;
  file: string;
  type: string;
  bitrate: number;
  clen: number;
  init: string;
  index: string;
  size?: string;
  fps?: number;
  quality_label?: string;
  /** The track's name. Only for audio tracks in another language than English. */
  name?: string;
  audio_track_id?: string;
  isDefault?: number;
  xtags?: string;
  /** Length of a live stream's segments, in seconds. */
  target_duration_sec?: number;
  /** This field and the next two are only for captions. */
  caption_display_name?: string;
  caption_vss_id?: string;
  caption_language_code?: string;
}

export interface ProgressiveFormat {
  itag: number;
  file: string;
  type: string;
  quality: string;
  size: string;
}

/** Content of service/media/formats.json, which tools/make-media.mjs writes. */
interface Clip {
  seconds: number;
  lastModified: string;
  adaptive: AdaptiveFormat[];
  progressive: ProgressiveFormat[];
  storyboard: string[];
}

/** What a sample has besides its formats. */
export interface SampleExtras {
  /** Player arguments that the sample's embed page adds. */
  playerArgs?: Record<string, string>;
  /** Experiments of the player, as "name=value&...". */
  flags?: string;
  /** Experiments of the embed page itself. */
  pageFlags?: Record<string, unknown>;
  /** More fields for the answer about the video. */
  info?: Record<string, string | number>;
  /** Whether a DASH manifest lists the adaptive formats, instead of the answer about the video. */
  hasManifest?: boolean;
  /** More fields for `player_response` in the answer about the video. */
  response?: Record<string, unknown>;
  captions?: CaptionOptions;
  ads?: AdOptions;
  /** Only for live streams. Their media is held back until `startTime`, in milliseconds since 1970. */
  live?: { readonly startTime: number };
  /** More formats of a live stream, besides those of the clip. */
  streams?: AdaptiveFormat[];
}

export interface Video extends SampleExtras {
  title: string;
  adaptive: AdaptiveFormat[];
  progressive: ProgressiveFormat[];
}

export const sampleVideoId = 'zvSampleAll';

const chapters: SampleExtras = {
  flags: 'enable_player_chapter_markers=true',
  response: {
    chapterMarkers: ['Blue', 'Green', 'Purple', 'Brown, and half of the clock is over', 'Teal', 'Violet'].map(
      (tooltip, i) => ({ playerChapterMarkerRenderer: { startTimeMs: i * 10_000, tooltip } }),
    ),
  },
};

/** The videos that the service knows. Most show the same clip and differ in the formats they offer. */
export class Catalogue {
  readonly clip: Clip;
  readonly liveSource = new LiveSource();
  readonly liveEvent = new LiveEvent();
  private readonly videos: Map<string, Video>;
  private readonly files = new Map<string, Buffer>();

  constructor(private readonly mediaDir: string) {
    this.clip = JSON.parse(readFileSync(path.join(mediaDir, 'formats.json'), 'utf8'));
    const { progressive } = this.clip;
    const adaptive = this.clip.adaptive.filter(({ type }) => !type.includes('av01'));
    const webm = adaptive.filter(({ type }) => type.includes('/webm'));
    const live = adaptive
      .filter(({ type }) => type.includes('/mp4'))
      .map((format) => ({ ...format, bitrate: getRealBitrate(format), target_duration_sec: SEGMENT_SECONDS }));
    this.videos = new Map([
      [sampleVideoId, { title: 'Clock, colours & tones', adaptive, progressive, captions: {} }],
      ['zvSampleVp9', { title: 'Clock in VP9 and Opus', adaptive: webm, progressive: [] }],
      ['zvSampleAv1', { title: 'Clock in three codecs', adaptive: this.clip.adaptive, progressive }],
      ['zvSampleOne', { title: 'Clock in a single file', adaptive: [], progressive }],
      [
        'zvSilent',
        {
          title: 'Clock without sound',
          adaptive: adaptive.filter(({ type }) => type.startsWith('video')),
          progressive,
        },
      ],
      ['zvChapters', { title: 'Clock with chapters', adaptive, progressive, ...chapters }],
      ['zvTwoTracks', { title: 'Clock in two languages', adaptive: addGermanTrack(adaptive), progressive }],
      [
        'zvManifest',
        {
          title: 'Clock whose streams stand in a manifest',
          adaptive: addGermanTrack(adaptive),
          progressive: [],
          captions: {},
          hasManifest: true,
        },
      ],
      ...[
        ...overlaySamples,
        ...channelSamples,
        ...menuSamples,
        ...captionSamples,
        ...watchLaterSamples,
        ...cardSamples,
        ...noteSamples,
        ...endscreenSamples,
        ...adSamples,
        ...adSourceSamples,
        ...adKindSamples,
        ...adExtraSamples,
        ...pageAdSamples,
        ...identitySamples,
        ...suggestedVideos,
        ...listedVideos,
        ...tvSamples,
      ].map(({ id, ...sample }): [string, Video] => [id, { ...sample, adaptive, progressive }]),
      ...makeLadderSamples({
        formats: adaptive.filter(({ type }) => type.startsWith('audio')),
        readFile: (name) => this.readFile(name),
      }),
      ...makeLiveSamples(this.liveEvent).map(({ id, ...sample }): [string, Video] => [
        id,
        { ...sample, adaptive: [...live, ...(sample.streams ?? [])], progressive: [] },
      ]),
    ]);
  }

  getVideo(id: string): Video | undefined {
    return this.videos.get(id);
  }

  /** Returns all videos except those that only fill lists. */
  listSamples(): { id: string; title: string }[] {
    const fillers = [...suggestedVideos, ...listedVideos].map(({ id }) => id);
    return [...this.videos].filter(([id]) => !fillers.includes(id)).map(([id, { title }]) => ({ id, title }));
  }

  findFormat(id: string, itag: string): AdaptiveFormat | ProgressiveFormat | undefined {
    const video = this.videos.get(id);
    return video && [...video.adaptive, ...video.progressive].find((format) => String(format.itag) === itag);
  }

  /** Returns a file of the clip, or undefined if it doesn't exist. `name` must not contain a path. */
  readFile(name: string): Buffer | undefined {
    let data = this.files.get(name);
    if (!data) {
      try {
        data = readFileSync(path.join(this.mediaDir, name));
      } catch {
        return undefined;
      }
      this.files.set(name, data);
    }
    return data;
  }
}
