/** The states that the screen's player reports. */
export enum RemotePlayerState {
  /** The screen can't play this video. */
  Refused = -1000,
  Unstarted = -1,
  Ended = 0,
  Playing = 1,
  Paused = 2,
  Buffering = 3,
  AdPlaying = 1081,
  AdEnded = 1083,
  AdPaused = 1084,
  AdOther = 1085,
}

/** A caption track as the screen describes it. It may have further fields. */
export interface RemoteTrackData {
  trackName?: string;
  languageCode?: string;
  sourceLanguageCode?: string;
  languageName?: string;
  format?: string;
  kind?: string;
  [key: string]: unknown;
}

/** The known state of the screen's player, in the form that the page's scripts exchange. */
export interface RemotePlayerContextData {
  /** Position of the video in the screen's list. */
  index?: number;
  listId: string;
  videoId: string;
  playerState: number;
  /** From 0 to 100; -1 until the screen has reported it. */
  volume: number;
  muted: boolean;
  audioTrackId: string | null;
  trackData: RemoteTrackData | null;
  hasPrevious: boolean;
  hasNext: boolean;
  /** The position in the video at the time `playerTimeAt`, in seconds. `playerTimeAt` is in milliseconds since 1970. */
  playerTime: number;
  playerTimeAt: number;
  /** The second at which another device continues the video, if `playerTime` doesn't tell it, as during an ad. */
  returnTime?: number;
  /** Range of a live stream in which seeks are possible, in seconds. */
  seekableStart: number;
  seekableEnd: number;
  duration: number;
  loadedTime: number;
  liveIngestionTime?: number;
}

const makePlaybackFields = () => ({
  audioTrackId: null,
  trackData: null,
  playerState: RemotePlayerState.Unstarted,
  hasPrevious: false,
  hasNext: false,
  playerTime: 0,
  playerTimeAt: Date.now(),
  returnTime: undefined,
  seekableStart: 0,
  seekableEnd: 0,
  duration: 0,
  loadedTime: 0,
  liveIngestionTime: undefined,
});

const makeContextData = (): RemotePlayerContextData => ({
  index: -1,
  listId: '',
  videoId: '',
  volume: -1,
  muted: false,
  ...makePlaybackFields(),
});

/** The known state of the screen's player. */
export class RemotePlayerContext {
  private data = makeContextData();

  constructor(data?: Partial<RemotePlayerContextData>) {
    this.reset(data);
  }

  reset(data?: Partial<RemotePlayerContextData>): void {
    this.data = makeContextData();
    if (data) this.update(data);
  }

  /** The values as last set. `playerTime` is the position at that moment, without the time played since. */
  get values(): Readonly<RemotePlayerContextData> {
    return this.data;
  }

  update(changes: Partial<RemotePlayerContextData>): void {
    Object.assign(this.data, changes);
  }

  /** Resets everything that belongs to one playback. The volume stays. */
  clearPlayback(): void {
    this.update(makePlaybackFields());
  }

  setPlayerTime(seconds: number, returnTime?: number): void {
    this.update({ playerTime: seconds, playerTimeAt: Date.now(), returnTime });
  }

  /**
   * Takes over a report of the screen. `seconds` belongs to the ad while an ad plays, and may be 0 while a video loads.
   */
  setPlayback(playerState: number, seconds: number): void {
    const isAd = playerState >= RemotePlayerState.AdPlaying;
    const isLoading =
      playerState === RemotePlayerState.Unstarted || (playerState === RemotePlayerState.Buffering && !seconds);
    const returnTime = isAd ? this.getReturnTime() : isLoading ? this.getKeptTime() : undefined;
    this.setPlayerTime(seconds, returnTime);
    this.update({ playerState });
  }

  setVideo(videoId: string, index?: number): void {
    if (videoId !== this.data.videoId) this.clearPlayback();
    this.update({ videoId, index });
  }

  isPlaying(): boolean {
    return this.data.playerState === RemotePlayerState.Playing;
  }

  isAdPlaying(): boolean {
    return this.data.playerState === RemotePlayerState.AdPlaying;
  }

  isLive(): boolean {
    return this.data.liveIngestionTime !== undefined;
  }

  getCurrentTime(): number {
    const { playerState, playerTime } = this.data;
    if (playerState === RemotePlayerState.Refused) return 0;
    return this.isPlaying() || this.isAdPlaying() ? playerTime + this.secondsSinceReport() : playerTime;
  }

  /** Returns the second at which another device continues the video. */
  getReturnTime(): number {
    return this.getKeptTime() ?? this.getCurrentTime();
  }

  /**
   * Returns the second at which another device continues the video. Undefined if it moves on while the video plays.
   */
  getKeptTime(): number | undefined {
    const { playerState, playerTime, returnTime } = this.data;
    if (playerState === RemotePlayerState.Ended) return 0;
    return returnTime ?? (playerState === RemotePlayerState.Unstarted && playerTime ? playerTime : undefined);
  }

  getDuration(): number {
    return this.data.duration + this.getLiveProgress();
  }

  getSeekableStart(): number {
    const { seekableStart } = this.data;
    return seekableStart > 0 ? seekableStart + this.getElapsed() : seekableStart;
  }

  getSeekableEnd(): number {
    return this.data.seekableEnd + this.getLiveProgress();
  }

  /**
   * Returns when the shown moment of a live video reached the service, in seconds since 1970. Returns undefined if the
   * video isn't live.
   */
  getLiveIngestionTime(): number | undefined {
    const { liveIngestionTime } = this.data;
    return liveIngestionTime === undefined ? undefined : liveIngestionTime + this.getElapsed();
  }

  /** Returns the seconds played since the last report. */
  getElapsed(): number {
    return this.isPlaying() ? this.secondsSinceReport() : 0;
  }

  serialize(): RemotePlayerContextData {
    const { trackData } = this.data;
    return { ...this.data, trackData: trackData && { ...trackData } };
  }

  clone(): RemotePlayerContext {
    return new RemotePlayerContext(this.serialize());
  }

  private secondsSinceReport(): number {
    return (Date.now() - this.data.playerTimeAt) / 1000;
  }

  private getLiveProgress(): number {
    return this.isLive() ? this.getElapsed() : 0;
  }
}
