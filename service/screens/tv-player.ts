/*
 * Simulates playback with a clock: the position is a stored base plus, while playing, the time
 * since `startTime`. Commands are offered to the ad first, then looked up in a table of handlers.
 * Loading a video leads through buffering, and an ad on TVs that have them, to playing. A single
 * timer serves buffering, the end of the video and the countdown to the next, so a step that
 * interrupts one of these must clear it. Changes go to the callback from the constructor, while a
 * remote control that has just joined gets its summary through a callback of its own.
 */
import type { Catalogue } from '../catalogue';
import { sampleLists } from '../lists';
import { suggestedVideos } from '../overlay-samples';
import { TvAd } from './tv-ad';

/**
 * Without `params`, the message is the action alone, as for `nowPlaying` when no video is loaded.
 */
export type Report = (action: string, params?: Record<string, string>) => void;

const refusedVideo = { id: 'zvNotOnTv', title: 'Clock that TVs refuse to play' };

export const tvSamples = [refusedVideo];

/**
 * Reports carry these numbers as strings. Their order matters too: `seek` refuses every state
 * below `Ended`.
 */
enum State {
  Refused = -1000,
  Unstarted = -1,
  Ended = 0,
  Playing = 1,
  Paused = 2,
  Buffering = 3,
}

const BUFFERING_MS = 400;
const COUNTDOWN_MS = 10_000;

/** A TV's player without a picture. It tracks the position, and reports it like a real TV: all values are strings. */
export class TvPlayer {
  private videoId = '';
  /**
   * Empty outside a playlist. This decides whether the next video starts at once or after a
   * countdown.
   */
  private listId = '';
  private index = 0;
  private state = State.Unstarted;
  /** The position in the video at `startTime`, in seconds. */
  private position = 0;
  private startTime = 0;
  private volume = 70;
  private muted = false;
  private captions: Record<string, string> = {};
  /** Id of the chosen audio track. Empty for the video's own track. */
  private audioTrackId = '';
  private timer: NodeJS.Timeout | undefined;
  private readonly ad: TvAd;

  private readonly commands = new Map<string, (params: Record<string, string>) => void>([
    ['setPlaylist', (params) => this.setPlaylist(params)],
    ['play', () => this.play()],
    ['pause', () => this.pause()],
    ['seekTo', ({ newTime }) => this.seek(Number(newTime))],
    ['stopVideo', () => this.stop()],
    ['setVolume', ({ volume, muted }) => this.setVolume(Number(volume), muted === 'true')],
    ['setAudioTrack', (params) => this.setAudioTrack(params)],
    ['setSubtitlesTrack', (params) => this.setCaptions(params)],
    ['getSubtitlesTrack', () => this.reportCaptions()],
    ['getNowPlaying', () => this.tellPlayback(this.report)],
    ['next', () => this.move(1)],
    ['previous', () => this.move(-1)],
    ['dismissAutoplay', () => this.dismissNext()],
  ]);

  constructor(
    private readonly catalogue: Catalogue,
    private readonly report: Report,
    private readonly hasAds: boolean,
  ) {
    this.ad = new TvAd(report);
  }

  /**
   * While an ad is shown, it takes play, pause and seekTo, and the video waits in `Buffering`.
   * Other commands, such as setVolume, still reach the player. Unknown names do nothing.
   */
  handle(command: string, params: Record<string, string>): void {
    if (!this.ad.handle(command)) this.commands.get(command)?.(params);
  }

  /** Sends the whole state to a remote control that has just connected. */
  greet(report: Report): void {
    this.tellPlayback(report);
    report('onVolumeChanged', this.describeVolume());
    report('onHasPreviousNextChanged', this.describeNeighbours());
    report('onAutoplayModeChanged', { autoplayMode: 'ENABLED' });
    this.announceNext(report);
  }

  private tellPlayback(report: Report): void {
    report('nowPlaying', this.describe());
    this.ad.tell(report);
  }

  /** Returns what the page of this TV shows. */
  getStatus() {
    return {
      videoId: this.videoId,
      title: this.catalogue.getVideo(this.videoId)?.title ?? '',
      state: this.ad.isShown ? 'Ad' : State[this.state],
      time: this.getTime(),
      captions: this.captions.languageName ?? this.captions.languageCode ?? '',
      audio: this.audioTrackId,
      volume: this.volume,
      muted: this.muted,
    };
  }

  stop(): void {
    clearTimeout(this.timer);
    this.ad.stop();
    this.videoId = '';
    this.state = State.Unstarted;
    this.position = 0;
    this.report('nowPlaying');
  }

  private get isLive(): boolean {
    return this.catalogue.getVideo(this.videoId)?.live !== undefined;
  }

  /** Returns the length of the video in seconds, rounded down for a live stream. */
  private getDuration(): number {
    // The length of a live stream is its current head, so it grows between calls.
    return this.isLive ? Math.floor(this.catalogue.liveSource.getTime()) : this.catalogue.clip.seconds;
  }

  private getTime(): number {
    const played = this.state === State.Playing ? (Date.now() - this.startTime) / 1000 : 0;
    // With position 10 and 2.5 seconds of playing, this returns 12.5. The limit keeps a late timer
    // from reporting a time past the end.
    return Math.min(this.position + played, this.getDuration());
  }

  private setPlaylist({ videoId = '', listId = '', currentIndex, currentTime }: Record<string, string>): void {
    // Missing or unreadable numbers become 0: the first entry of the list, and no particular start
    // time.
    this.listId = listId;
    this.index = Number(currentIndex) || 0;
    this.load(videoId, Number(currentTime) || 0);
  }

  private load(videoId: string, time = 0): void {
    // A timer left from the previous video would otherwise start or skip the new one.
    clearTimeout(this.timer);
    this.ad.stop();
    // Must precede the lines below, because `isLive` and `getDuration` look up the current video.
    this.videoId = videoId;
    this.captions = {};
    this.audioTrackId = '';
    // A time of 0 counts as no wish, so a live stream then begins at its head.
    this.position = time || (this.isLive ? this.getDuration() : 0);
    this.state = this.mayPlay(videoId) ? State.Buffering : State.Refused;
    this.report('nowPlaying', this.describe());
    this.report('onHasPreviousNextChanged', this.describeNeighbours());
    if (this.state === State.Refused) return;
    this.announceNext(this.report);
    this.wait(BUFFERING_MS, () => (this.hasAds ? this.ad.show(() => this.start()) : this.start()));
  }

  private announceNext(report: Report): void {
    const videoId = this.videoId && this.findNeighbour(1);
    if (videoId) report('autoplayUpNext', { videoId });
  }

  private mayPlay(videoId: string): boolean {
    return videoId !== refusedVideo.id && this.catalogue.getVideo(videoId) !== undefined;
  }

  /**
   * Replaces any pending step. The timer doesn't keep the process running.
   */
  private wait(delayMs: number, callback: () => void): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(callback, delayMs).unref();
  }

  private start(): void {
    if (this.isHeldAtHead()) this.position = this.getDuration();
    this.startTime = Date.now();
    this.setState(State.Playing);
    // At position 45 of a 60-second clip, the end comes after 15,000 ms. A live stream gets no
    // such timer.
    if (!this.isLive) this.wait((this.getDuration() - this.position) * 1000, () => this.end());
  }

  /** Whether a live stream continues at its head after buffering, instead of falling behind. */
  private isHeldAtHead(): boolean {
    const canGoBack = this.catalogue.getVideo(this.videoId)?.info?.hlsdvr;
    // Without `hlsdvr`, a live stream jumps to its head. With it, only a gap under 2 seconds is
    // closed: with the head at 100, position 99 becomes 100, but 90 stays.
    return this.isLive && (!canGoBack || this.getDuration() - this.position < 2);
  }

  private setState(state: State): void {
    // Fixes the position while the old state still applies. After 3 seconds of playing from 10, a
    // pause stores 13; with the state changed first, it would store 10.
    this.position = this.getTime();
    this.startTime = Date.now();
    this.state = state;
    this.report('onStateChange', this.describePlayback());
  }

  private play(): void {
    // Seeking also cancels a running countdown to the next video.
    if (this.state === State.Ended) this.seek(0);
    else if (this.state === State.Paused) this.start();
  }

  private pause(): void {
    if (this.state !== State.Playing && this.state !== State.Buffering) return;
    // Cancels the pending start or end, which would otherwise fire during the pause.
    clearTimeout(this.timer);
    this.setState(State.Paused);
  }

  private seek(time: number): void {
    if (this.state < State.Ended) return;
    const isPaused = this.state === State.Paused;
    clearTimeout(this.timer);
    // Leaves `Playing` before the new position is set. Otherwise `setState` would add the time
    // already played: a seek to 30 after 5 seconds of playing would land at 35.
    this.state = State.Buffering;
    this.position = Math.max(0, Math.min(time, this.getDuration()));
    // A paused video stays paused and just reports its new position. Any other, even an ended one,
    // buffers and then plays.
    this.setState(isPaused ? State.Paused : State.Buffering);
    if (!isPaused) this.wait(BUFFERING_MS, () => this.start());
  }

  /** Called at the end of a video. In a playlist, the next video starts at once. Any other starts after a countdown. */
  private end(): void {
    this.setState(State.Ended);
    const next = this.findNeighbour(1);
    if (!next) return;
    if (!this.listId) this.report('nowAutoplaying', { videoId: next, timeout: String(COUNTDOWN_MS) });
    this.wait(this.listId ? 0 : COUNTDOWN_MS, () => this.move(1));
  }

  private dismissNext(): void {
    // Only in this state can the timer be the countdown; in others, clearing it would stop
    // buffering or the video's end.
    if (this.state !== State.Ended) return;
    clearTimeout(this.timer);
    this.report('autoplayDismissed');
  }

  private move(step: number): void {
    const videoId = this.findNeighbour(step);
    if (!videoId) return;
    if (this.listId) this.index += step;
    this.load(videoId);
  }

  /**
   * Returns the id of the video that lies `step` videos ahead. Without a playlist, the next video is a suggested one.
   */
  private findNeighbour(step: number): string | undefined {
    const list = sampleLists.get(this.listId)?.videos;
    // An index outside the list gives undefined, so there is nothing before the first entry or
    // after the last.
    if (list) return list[this.index + step]?.id;
    // Without a list there is no previous video, and the next is the first suggestion that isn't
    // playing now.
    return step > 0 ? suggestedVideos.find(({ id }) => id !== this.videoId)?.id : undefined;
  }

  private setVolume(volume: number, muted: boolean): void {
    // A missing volume arrives as NaN and leaves both volume and mute unchanged.
    if (!Number.isFinite(volume)) return;
    this.volume = Math.max(0, Math.min(100, volume));
    this.muted = muted;
    this.report('onVolumeChanged', this.describeVolume());
  }

  private setAudioTrack({ videoId, audioTrackId = '' }: Record<string, string>): void {
    // Ignores a choice meant for a video other than the current one.
    if (videoId === this.videoId) this.audioTrackId = audioTrackId;
  }

  private setCaptions({ videoId, style: _, ...track }: Record<string, string>): void {
    if (videoId !== this.videoId) return;
    // A track without a language code switches captions off, and the report then names only the
    // video.
    this.captions = track.languageCode ? track : {};
    this.reportCaptions();
  }

  private reportCaptions(): void {
    this.report('onSubtitlesTrackChanged', { videoId: this.videoId, ...this.captions });
  }

  private describeVolume(): Record<string, string> {
    return { volume: String(this.volume), muted: String(this.muted) };
  }

  private describeNeighbours(): Record<string, string> {
    const has = (step: number) => String(this.findNeighbour(step) !== undefined);
    return { hasPrevious: has(-1), hasNext: has(1) };
  }

  private describe(): Record<string, string> | undefined {
    if (!this.videoId) return undefined;
    const { videoId, listId, index } = this;
    // An empty `listId` spreads to nothing, so the field is absent outside a playlist.
    return { videoId, currentIndex: String(index), ...(listId && { listId }), ...this.describePlayback() };
  }

  private describePlayback(): Record<string, string> {
    const duration = String(this.getDuration());
    return {
      currentTime: String(this.getTime()),
      state: String(this.state),
      duration,
      loadedTime: duration,
      seekableStartTime: '0',
      seekableEndTime: duration,
      ...(this.isLive && { liveIngestionTime: String(Date.now() / 1000) }),
    };
  }
}
