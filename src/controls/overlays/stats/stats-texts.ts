/*
 * Turns the state of the application and its current player into the texts of the stats panel.
 * `statsRows` is a fixed table: the panel builds one line for each entry, and at each refresh
 * hands the same `StatsSource` to the functions of all entries. These only read from the source
 * and keep nothing between calls. An entry with a `chart` also names the statistic whose samples
 * the panel draws, while its text shows the latest sample of that same statistic.
 */
import { getItag, type MediaFormat, type VideoInfo } from '../../../media/media-format';
import type { ApplicationContext } from '../../../player/app/application-context';
import type { VideoPlayer } from '../../../player/video/video-player';
import { getDevicePixelRatio } from '../../../videodata/config-questions';
import type { VideoData } from '../../../videodata/video-data';
import type { LatencyClass } from '../../../videodata/video-record-types';
import type { ChartScale } from './horizon-chart';

/** The data from which the panel's texts are made. */
export interface StatsSource {
  readonly application: ApplicationContext;
  /** The player that is visible now: the main video's or an ad's. */
  readonly player: VideoPlayer;
  readonly videoData: VideoData;
  /** Format of the visible picture. */
  readonly format: MediaFormat | undefined;
}

/**
 * The panel calls `describe` at each refresh, even if `isShown` returns false, so `describe` has
 * to cope with missing data by itself. Texts and charts are matched to rows by their index in
 * `statsRows`.
 */
interface StatsRow {
  readonly label: string;
  describe(source: StatsSource): string;
  /** Returns whether the row is shown. If missing, it is always shown. */
  isShown?(source: StatsSource): boolean;
  /**
   * `stat` is the name under which the player's sampler keeps the values. The panel drains these
   * samples also while the row is hidden.
   */
  readonly chart?: ChartScale & { readonly stat: string };
}

/** Speeds in bytes per second at which the chart changes its colour. */
const speedThresholds = [
  0, 18_750, 37_500, 81_250, 128_000, 256_000, 512_000, 2_048_000, 8_192_000, 32_768_000, 131_072_000,
];
/**
 * There are as many colours as `speedThresholds` has entries, and the other charts keep the same
 * match. Whoever adds a threshold must add a colour too.
 */
const speedColours = '#000 #d53e4f #f46d43 #fdae61 #fee08b #e6f598 #abdda4 #66c2a5 #3288bd #124588 #fff'.split(' ');
/**
 * Turns speeds into bytes per sample for the network activity chart: the threshold of 128,000
 * bytes per second becomes 32,000.
 */
const SAMPLES_PER_SECOND = 4;

/**
 * While there is no format set, this is true, so the host and network rows are shown.
 */
const isStreamedApart = ({ videoData }: StatsSource) => videoData.formatSet?.isAdaptive() ?? true;
const isLive = ({ videoData }: StatsSource) => videoData.isLivePlayback;
const getLatest = ({ player }: StatsSource, stat: string) => player.sampler.getLatestStatSample(stat);

/** The panel's rows from top to bottom. */
export const statsRows: readonly StatsRow[] = [
  {
    label: 'Video ID / sCPN',
    describe: ({ videoData }) => `${videoData.videoId ?? ''} / ${formatNonce(videoData.clientPlaybackNonce)}`,
  },
  { label: 'Viewport', describe: describeViewport },
  { label: 'Current / Optimal Res', describe: describeResolution },
  { label: 'Volume / Normalized', describe: describeVolume },
  { label: 'Codecs', describe: describeCodecs },
  { label: 'Shader Info', describe: describeShader, isShown: (source) => describeShader(source) !== '' },
  {
    label: 'Color',
    describe: ({ format }) => describeColour(format?.video),
    isShown: ({ format }) => Boolean(format?.video?.eotf || format?.video?.primaries),
  },
  { label: 'Host', describe: ({ player }) => player.resources.loader?.videoHostLabel ?? '', isShown: isStreamedApart },
  {
    label: 'Connection Speed',
    // The sample is in bytes per second: 128,000 * 8 / 1024 gives "1000 Kbps".
    describe: (source) => `${((getLatest(source, 'bandwidth') * 8) / 1024).toFixed(0)} Kbps`,
    isShown: isStreamedApart,
    chart: { stat: 'bandwidth', thresholds: speedThresholds, colours: speedColours },
  },
  {
    label: 'Network Activity',
    describe: (source) => `${(getLatest(source, 'networkactivity') / 1024).toFixed(0)} KB`,
    isShown: isStreamedApart,
    chart: {
      stat: 'networkactivity',
      thresholds: speedThresholds.map((bytes) => bytes / SAMPLES_PER_SECOND),
      colours: speedColours,
    },
  },
  {
    label: 'Buffer Health',
    describe: (source) => `${getLatest(source, 'bufferhealth').toFixed(2)} s`,
    chart: {
      stat: 'bufferhealth',
      thresholds: [0, 15, 30, 60, 90, 120],
      colours: ['#000', '#fdae61', '#e6f598', '#66c2a5', '#3288bd', '#fff'],
    },
  },
  {
    label: 'Live Latency',
    describe: describeLatency,
    isShown: isLive,
    chart: {
      stat: 'livelatency',
      thresholds: [0, 3, 10, 15, 30, 60, 90],
      colours: ['#000', '#66c2a5', '#abdda4', '#e6f598', '#fdae61', '#f46d43', '#a8330f'],
    },
  },
  { label: 'Live Mode', describe: describeLiveMode, isShown: isLive },
  { label: 'Dropped Frames', describe: describeDroppedFrames },
];

/**
 * One digit for each value of five bits, 32 in all. I, L, O and U are left out; the first three
 * are easily mistaken for 1 and 0.
 */
const NONCE_DIGITS = '0123456789ABCDEFGHJKMNPQRSTVWXYZ';

/** Returns the first 60 bits of a playback's random id, in digits that a viewer can read out on the phone. */
function formatNonce(nonce: string): string {
  // Sixteen characters of URL-safe Base64 hold exactly 12 bytes and need no padding. Anything else
  // gives an empty text, so `atob` below can't throw.
  if (!/^[\w-]{16}$/.test(nonce)) return '';
  // `atob` knows only the standard alphabet, so "-" and "_" are changed back to "+" and "/".
  const bytes = atob(nonce.replace(/-/g, '+').replace(/_/g, '/'));
  // The padding keeps each byte eight bits wide. Without it, a byte of 5 would give "101" and
  // shift all the bits after it.
  const bits = Array.from(bytes, (byte) => byte.charCodeAt(0).toString(2).padStart(8, '0')).join('');
  // Sixty bits make twelve groups of five. The group "01010", for example, is 10 and becomes "A".
  const digits = bits.slice(0, 60).replace(/.{5}/g, (five) => NONCE_DIGITS[Number.parseInt(five, 2)]);
  // Puts a space after each four digits except the last four, because the pattern asks for a
  // further character: "0123456789AB" becomes "0123 4567 89AB".
  return digits.replace(/.{4}(?=.)/g, '$& ');
}

/**
 * The pixel ratio is added only if it is above 1, as in "640x360*2".
 */
function describeViewport({ player }: StatsSource): string {
  if (!player.mediaElement) return '';
  const { width, height } = player.mediaElement.getElementSize();
  const ratio = getDevicePixelRatio();
  return `${width}x${height}${ratio > 1 ? `*${ratio}` : ''}`;
}

/**
 * The current size is read from the video element, the frame rate from the format. A full text
 * looks like "1280x720@30 / 1920x1080@60"; without a format only the first size is left.
 */
function describeResolution({ player, format }: StatsSource): string {
  const element = player.getVideoElement();
  if (!element) return '';
  const current = `${element.videoWidth}x${element.videoHeight}`;
  if (!format) return current;
  const optimal = player.quality.getOptimalVideoInfo()?.video;
  const optimalText = optimal ? ` / ${optimal.width}x${optimal.height}${describeFrameRate(optimal)}` : '';
  return current + describeFrameRate(format.video) + optimalText;
}

function describeFrameRate(video: VideoInfo | null): string {
  return video && video.fps > 1 ? `@${video.fps}` : '';
}

/**
 * The loudness gain is a factor on the percentage: a volume of 50 with a gain of 0.8 gives "50% /
 * 40%". A loudness that isn't a finite number is left out.
 */
function describeVolume({ application, videoData }: StatsSource): string {
  const { volume } = application.volume.state;
  const normalized = volume * videoData.getLoudnessGain(application.config);
  const loudness = videoData.relativeLoudness;
  const loudnessText = Number.isFinite(loudness) ? ` (content loudness ${loudness.toFixed(1)}dB)` : '';
  return `${Math.round(volume)}% / ${Math.round(normalized)}%${loudnessText}`;
}

function describeCodecs({ format, videoData: { audioFormat } }: StatsSource): string {
  if (!format) return '';
  // A format with both sound and picture already lists both codecs, so the audio format isn't
  // added a second time.
  const isMuxed = format.audio && format.video;
  return describeFormatCodecs(format) + (audioFormat && !isMuxed ? ` / ${describeFormatCodecs(audioFormat)}` : '');
}

/**
 * Takes the codecs out of the MIME type and puts the itag in brackets behind them. If the type
 * names no codecs, the itag stands alone.
 */
function describeFormatCodecs(format: MediaFormat): string {
  const itag = getItag(format);
  const codecs = /codecs="([^"]*)"/.exec(format.mimeType)?.[1];
  return (codecs ? `${codecs} (${itag})` : itag) + (format.video?.isAccelerated ? ' [acc]' : '');
}

/**
 * Also decides whether the row is shown, so it runs twice per refresh. Without the module or a
 * shader text it returns an empty string, which hides the row.
 */
function describeShader({ application }: StatsSource): string {
  return String(application.modules.slots.webgl?.getRenderInfo().shaderText ?? '');
}

const transferNames: Readonly<Record<string, string>> = { smpte2084: ' (PQ)', 'arib-std-b67': ' (HLG)' };

/**
 * The row is shown if just one of the two values is set, so the other may have to be written as
 * "unknown": "smpte2084 (PQ) / unknown".
 */
function describeColour(video: VideoInfo | null | undefined): string {
  if (!video) return '';
  const { eotf, primaries } = video;
  return `${eotf || 'unknown'}${transferNames[eotf] ?? ''} / ${primaries || 'unknown'}`;
}

const latencyNames: Readonly<Partial<Record<LatencyClass, string>>> = {
  NORMAL: 'Optimized for Normal Latency',
  LOW: 'Optimized for Low Latency',
  ULTRALOW: 'Optimized for Ultra Low Latency',
};

/**
 * Returns how many seconds the viewer is behind the live event. Returns "-" unless the newest part of the stream is
 * played, because the delay is only measured there.
 */
function describeLatency(source: StatsSource): string {
  const latency = getLatest(source, 'livelatency');
  return latency ? `${latency.toFixed(2)}s` : '-';
}

/** A viewer who is more than this many seconds behind no longer watches the stream live. */
const MAX_LATENCY = 120;

/**
 * The mode is named only for a latency from 0 up to, but not including, `MAX_LATENCY`. NaN fails
 * both comparisons and gives "Uncertain". A latency class without an entry in `latencyNames` gets
 * the fallback.
 */
function describeLiveMode(source: StatsSource): string {
  const { videoData } = source;
  const latency = getLatest(source, 'livelatency');
  const fallback = videoData.isLowLatencyLiveStream ? latencyNames.LOW : 'Optimized for Smooth Streaming';
  const isKnown = latency >= 0 && latency < MAX_LATENCY;
  const mode = isKnown ? (latencyNames[videoData.latencyClass] ?? fallback) : 'Uncertain';
  return `${videoData.isManifestless() ? 'Manifestless, ' : ''}${mode}`;
}

function describeDroppedFrames({ player }: StatsSource): string {
  // Without a media element both counts come from the empty object, so the total is undefined and
  // the text is "-". A total of 0 gives the same.
  const { droppedVideoFrames = 0, totalVideoFrames } = player.mediaElement?.getVideoPlaybackQuality() ?? {};
  return totalVideoFrames ? `${droppedVideoFrames}/${totalVideoFrames}` : '-';
}
