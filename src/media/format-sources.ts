/*
 * Turns the stream entries of a video into sources that the browser plays by itself, and picks the
 * ones worth offering. An entry becomes a format plus an address, wrapped in a subclass of
 * `FormatSource` that knows how to produce a `SourceUrlHandle`. Progressive sources then pass
 * through `selectPlayableFormatSources`, while plain addresses are returned without that
 * selection. A handle is made only on request, so a switch to a fallback or another audio track
 * shows in the next handle, not in one already given out.
 */
import { isTrustedStreamUrl } from '../base/net/trusted-urls';
import { makeRejectedSyncPromise, makeResolvedSyncPromise, type SyncPromise } from '../base/timing/sync-promise';
import { ContainerType, createFormatFromMimeType, type MediaFormat } from './media-format';
import { SourceUrlHandle } from './media-source';
import { MediaUrl } from './media-url';
import { canPlayTypeWithFallbacks, getSharedVideoElement } from './mime-support';
import { type QualityName, qualityOrder } from './quality-names';

/** The description of one stream in the video's arguments. */
export type StreamEntry = Readonly<Record<string, unknown>>;

/**
 * Missing, null and other falsy values, including the number 0, all become an empty text, so
 * callers need only one check.
 */
export function readEntryText(entry: StreamEntry, key: string): string {
  const value = entry[key];
  return value ? String(value) : '';
}

/** The methods of the player's configuration that this file uses. */
export interface FormatSourceConfig {
  rejectsUrlFormatSources(isAd: boolean): boolean;
}

/** A stream that the browser plays by itself, from one address. */
export class FormatSource {
  constructor(readonly format: MediaFormat) {}

  getFormat(): MediaFormat {
    return this.format;
  }

  getSourceUrlHandle(): SourceUrlHandle | null {
    return null;
  }

  /**
   * Does nothing by default, so it can be called on any source, whether or not it has a second
   * address.
   */
  switchToFallback(): void {}

  getHeight(): number {
    // Requires a format with a picture; for one without `video`, this throws.
    return this.format.video!.height;
  }
}

export class ProgressiveFormatSource extends FormatSource {
  constructor(
    format: MediaFormat,
    private url: MediaUrl,
  ) {
    super(format);
  }

  override getSourceUrlHandle(): SourceUrlHandle {
    return new SourceUrlHandle(this.url.toUrlString());
  }

  override switchToFallback(): void {
    // The replacement is kept, so a further call starts from the fallback address and not from the
    // first one.
    this.url = this.url.makeFallbackUrl();
  }
}

export class PlainUrlFormatSource extends FormatSource {
  constructor(
    format: MediaFormat,
    private readonly url: string,
  ) {
    super(format);
  }

  override getSourceUrlHandle(): SourceUrlHandle {
    return new SourceUrlHandle(this.url);
  }
}

export interface PlaylistBuilder {
  selectedAudioTrackId: string;
  buildMasterPlaylist(): string;
}

/**
 * Keeps its handle between calls, unlike the other sources, so that the playlist isn't built again
 * each time. Callers get the same handle until it is disposed or another audio track is chosen.
 */
export class HlsFormatSource extends FormatSource {
  private handle: SourceUrlHandle | null = null;

  constructor(
    format: MediaFormat,
    private readonly builder: PlaylistBuilder,
  ) {
    super(format);
  }

  override getSourceUrlHandle(): SourceUrlHandle {
    // A disposed handle can't be given out again, so a new one is built from the builder's current
    // state.
    if (!this.handle || this.handle.isDisposed()) {
      this.handle = new SourceUrlHandle(this.builder.buildMasterPlaylist());
    }
    return this.handle;
  }

  /** Chooses an audio track. This has an effect only once `getSourceUrlHandle` is called again. */
  selectAudioTrack(trackId: string): void {
    this.builder.selectedAudioTrackId = trackId;
    // Without this, the next call would return the playlist with the former track. The old handle
    // is only forgotten, not disposed: that is left to its user.
    this.handle = null;
  }
}

export function createProgressiveFormatSources(
  config: FormatSourceConfig,
  isAd: boolean,
  entries: readonly StreamEntry[],
  extraParameters: Readonly<Record<string, string>> = {},
): SyncPromise<FormatSource[]> {
  const sources: FormatSource[] = [];
  for (const entry of entries) {
    const address = readEntryText(entry, 'url');
    // Skips an untrusted address, because it would throw during playback.
    if (!address || !isTrustedStreamUrl(address, true)) continue;
    const url = new MediaUrl(address);
    // The parameters are set before the source exists, so they are part of the first address it
    // gives out.
    for (const name of Object.keys(extraParameters)) url.set(name, extraParameters[name]);
    sources.push(new ProgressiveFormatSource(createProgressiveFormat(entry), url));
  }
  // If every entry was skipped, the list is empty and the result is a rejection, not an empty
  // array.
  return selectPlayableFormatSources(sources, config.rejectsUrlFormatSources(isAd));
}

function createProgressiveFormat(entry: StreamEntry): MediaFormat {
  return createFormatFromMimeType(
    readEntryText(entry, 'type'),
    readEntryText(entry, 'quality'),
    readEntryText(entry, 'itag'),
    {
      width: readEntryText(entry, 'width'),
      height: readEntryText(entry, 'height'),
      isAccelerated: Boolean(entry.isAccelerated),
      isAcceleratedUiEnabled: Boolean(entry.isAcceleratedUiEnabled),
    },
  );
}

/** Creates sources for media outside the service. Only the type of such media is known. */
export function createPlainUrlFormatSources(entries: readonly StreamEntry[]): PlainUrlFormatSource[] {
  // Entries without an address are dropped. If none is left, the result is an empty array, where
  // the progressive variant would reject.
  return entries
    .filter((entry) => entry.url)
    .map((entry) => {
      // Quality and itag are fixed values, the same for every entry. Selection by quality would
      // therefore keep only one of these sources.
      const format = createFormatFromMimeType(readEntryText(entry, 'type'), 'medium', '0');
      return new PlainUrlFormatSource(format, readEntryText(entry, 'url'));
    });
}

/** Returns one playable source for each quality, best first. Rejects if there is none, or if `refuse` is set. */
export function selectPlayableFormatSources(
  sources: readonly FormatSource[],
  refuse: boolean,
): SyncPromise<FormatSource[]> {
  if (refuse) return makeRejectedSyncPromise();
  // Holds the best source so far for each quality. The order of `sources` decides between equals.
  const byQuality: Partial<Record<QualityName, FormatSource>> = {};
  for (const source of sources) {
    const { mimeType, video } = source.format;
    if (!canPlayTypeWithFallbacks(getSharedVideoElement(), mimeType)) continue;
    const { quality } = video!;
    const known = byQuality[quality];
    // The first playable source stays, unless it is WebM: then any later one replaces it. WebM 1,
    // WebM 2, MP4 3 and MP4 4 of one quality leave 3.
    if (!known || known.format.containerType === ContainerType.WEBM) byQuality[quality] = source;
  }
  const names: QualityName[] = ['auto', ...qualityOrder];
  // Reading by name gives the order, whatever the input order was. A source whose quality isn't
  // among the names is lost here.
  const playable = names.map((name) => byQuality[name]).filter((source): source is FormatSource => Boolean(source));
  // A resolved result therefore has at least one source, and its first element can be used without
  // a check.
  return playable.length ? makeResolvedSyncPromise(playable) : makeRejectedSyncPromise();
}
