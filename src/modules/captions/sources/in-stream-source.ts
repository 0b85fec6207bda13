/*
 * Offers the text streams of a manifest as caption tracks and passes on the segments of the chosen
 * one. The list is ready at once, without a request. Fetching a track replaces the fetcher of the
 * former one, and each body that arrives goes to the callback as bytes or text, together with its
 * times. When the fetcher reports a jump, the parser is reset and a flag is kept until
 * `takeResetFlag` reads it.
 */
import { CaptionTrack } from '../../../media/language-tracks';
import type { StreamManifest } from '../../../media/manifest/stream-manifest';
import { getItag, isMp4Format, isTextMimeType } from '../../../media/media-format';
import type { Representation } from '../../../media/representations/representation';
import type { FragmentInfo } from '../../../media/segments/fragment-info';
import type { PlayerModuleApi } from '../../../player/api/module-api';
import { getPlayerConfig, getTimeLines } from '../../../player/modules/player-facade';
import { LiveCaptionFetcher } from './live-caption-fetcher';
import { type CaptionCallback, CaptionTrackSource } from './track-source';

/** Id of the stream that carries the captions of a TV broadcast. */
export const RAW_STREAM = 'rawcc';
const FMT3_ITAG = '386';

/** The caption tracks that are streams of a live video. */
export class InStreamTrackSource extends CaptionTrackSource {
  /**
   * Uses `api` in a field initializer, so parameter properties must be assigned before the fields
   * are initialized.
   */
  private readonly config = getPlayerConfig(this.api);
  private fetcher: LiveCaptionFetcher | null = null;
  private wasReset = false;

  constructor(
    private readonly api: PlayerModuleApi,
    private readonly manifest: StreamManifest,
  ) {
    super();
  }

  fetchTrackList(onListed: () => void): void {
    // The two fixed tracks carry the stream's id as their language code, by which
    // `findCaptionStream` finds the stream in the manifest.
    const tracks = this.config.isLiveTvClient()
      ? ['CC1', 'CC3'].map((name) => makeTrack(RAW_STREAM, name))
      : this.getTextStreams().map(makeTrackOfStream);
    for (const track of tracks) this.trackList.addTrack(track);
    this.isListed = true;
    onListed();
  }

  private getTextStreams(): Representation[] {
    // If this experiment is on, streams with itag 386 are neither listed nor fetched.
    const ignoresFmt3 = this.config.experiments.isEnabled('html5_manifestless_captions_fmt3_killswitch');
    return this.manifest
      .getStreamList()
      .filter(({ info }) => isTextMimeType(info.mimeType) && info.id !== RAW_STREAM)
      .filter(({ info }) => !ignoresFmt3 || getItag(info) !== FMT3_ITAG);
  }

  fetchTrack(track: CaptionTrack, onContent: CaptionCallback): void {
    this.cancel();
    // The former fetcher is already stopped here, so if no stream is found, nothing is fetched any
    // more.
    const stream = this.findCaptionStream(track);
    if (!stream) return;
    const isBinary = this.config.isLiveTvClient() || isMp4Format(stream.info);
    this.fetcher = new LiveCaptionFetcher(this.api, stream, {
      deliver: (body, fragment) => {
        const content = isBinary ? body : new TextDecoder().decode(body);
        onContent(content, track, this.describeSegment(stream, fragment));
      },
      // The fetcher's constructor may call this before `this.fetcher` is assigned, so it must not
      // rely on that field.
      onReset: () => {
        this.parser?.reset();
        this.wasReset = true;
      },
    });
  }

  private findCaptionStream(track: CaptionTrack): Representation | undefined {
    // The track objects are made anew on each call, so they are compared by `equals`, not by
    // identity. If none matches, the first text stream is used.
    const streams = this.getTextStreams();
    return (
      this.manifest.streams[track.languageCode] ??
      streams.find((stream) => makeTrackOfStream(stream).equals(track)) ??
      streams[0]
    );
  }

  private describeSegment({ index }: Representation, { startTime, sequenceNumber }: FragmentInfo) {
    const first = index.getFirstSegmentNumber();
    const countsFromZero = this.config.experiments.isEnabled('html5_disable_caption_starttime');
    const timeLines = getTimeLines(this.api);
    const firstStart = countsFromZero ? 0 : timeLines.toPlayerTime(index.getSegmentStartTime(first));
    // Times are in seconds until here and in milliseconds from here on. If the first segment has
    // the timeline time 100 and the player time 40, `timeOffset` is 60000, or 100000 if the
    // experiment makes it count from zero.
    return {
      start: 1000 * timeLines.toPlayerTime(startTime),
      timeOffset: 1000 * (index.getTimelineTime(first) - firstStart),
      sequenceNumber,
    };
  }

  override cancel(): void {
    super.cancel();
    this.fetcher?.dispose();
    this.fetcher = null;
  }

  /**
   * Reading the flag clears it, so several resets between two calls are reported as one.
   */
  override takeResetFlag(): boolean {
    const { wasReset } = this;
    this.wasReset = false;
    return wasReset;
  }
}

function makeTrackOfStream({ info: { captionTrack } }: Representation): CaptionTrack {
  return captionTrack
    ? makeTrack(captionTrack.languageCode, captionTrack.displayName, captionTrack.vssId)
    : makeTrack('en', 'English', '.en');
}

function makeTrack(languageCode: string, languageName: string, vssId?: string): CaptionTrack {
  return new CaptionTrack({
    format: 1,
    languageCode,
    languageName,
    name: '',
    is_servable: true,
    is_default: true,
    is_translateable: false,
    vss_id: vssId,
  });
}
