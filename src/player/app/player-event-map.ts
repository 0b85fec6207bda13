import type { Size } from '../../base/values/geometry';
import type { AppStates } from '../../base/values/player-numbers';
import type { VideoData } from '../../videodata/video-data';
import type { PlayabilityStatus } from '../../videodata/video-record-types';
import type { CueRange } from '../cues/cue-range';
import type { PlayerErrorInfo } from '../state/playback-error';
import type { PlayerStateChange } from '../state/player-state';
import type { PlayerContext, PlayerType, VideoDataChangeReason } from '../video/player-context';
import type { VolumeState } from './application-context';

/**
 * Events that are raised when playback enters ("crn_") or leaves ("crx_") a cue range. The rest of the name is the
 * range's namespace.
 */
type CueRangeEvents = { [name in `crn_${string}` | `crx_${string}`]: [range: CueRange] };

/**
 * Events for the player's own modules and controls. Trusted pages get a few of them, which `player-events.ts` lists.
 */
type InternalEvents = {
  /**
   * Ads will play at this second of the video, or after the video if the number is -1. "discardadnotify" cancels this
   * announcement.
   */
  adnotify: [adBreakTime: number];
  discardadnotify: [];
  airplayactivechange: [];
  airplayavailabilitychange: [];
  appresize: [size: Size];
  appstatechange: [state: AppStates];
  applicationplayerstatechange: [change: PlayerStateChange];
  audiotrackchanged: [];
  autonavcancel: [flag?: boolean];
  autonavchange: [state: number];
  /** The countdown to the next video was shown or hidden. */
  autonavvisibility: [];
  beginseeking: [];
  endseeking: [];
  /** The end screen is now visible. This may be later than the end of the video. */
  endscreenshown: [];
  seekto: [seconds: number];
  /** The drawer with the cards has opened (1) or closed (0), or its cards have changed. */
  cardstatechange: [state: 0 | 1];
  cardsteasershow: [teaser: { teaserText: string; durationMs: number }];
  cardsteaserhide: [];
  /** The controls have loaded. */
  controlsready: [];
  /** The controls failed to load, or take so long that nothing should wait for them any longer. */
  controlsmissing: [];
  /** The menus of the controls have loaded. */
  menusready: [];
  captionssettingschanged: [settings?: unknown];
  cuerangemarkersupdated: [ranges: readonly CueRange[]];
  cuerangesadded: [ranges: readonly CueRange[]];
  cuerangesremoved: [ranges: readonly CueRange[]];
  fullscreentoggled: [isFullscreen: boolean];
  /** The host page listens to the event of this name, or asks for the options of the module of this name. */
  hostinterest: [name: string];
  initializingmode: [];
  internalAbandon: [];
  /** The service has sent the latest status of a live video, such as whether it is on air. */
  livestatedata: [status: PlayabilityStatus];
  liveviewshift: [data: unknown];
  loopchange: [loop: boolean];
  minimized: [];
  mutedautoplaychange: [mutedAutoplay: boolean];
  /** The image that replaces a live video while it is off air was shown or hidden. */
  offlineslatestatechange: [isShown: boolean];
  pageTransition: [];
  playbackstalledatstart: [];
  presentingplayerstatechange: [change: PlayerStateChange];
  progresssync: [];
  qrxautoplaycancel: [];
  /** The second screen has cancelled its countdown. */
  qrxautoplaycanceled: [];
  qrxautoplayupnext: [video: VideoData];
  qrxnowautoplaying: [durationMs: number];
  qrxpreviousnextchange: [];
  /** The picture's place in the player may have changed. */
  resize: [size: Size];
  sizestylechange: [hasSizeButton: boolean, isWide: boolean];
  videodatachange: [reason: VideoDataChangeReason, videoData: VideoData, type?: PlayerType];
  videoplayerreset: [player: PlayerContext];
  /** The viewer has pressed "next" while an announcement plays before the video. */
  zvoprerollinternstitialnext: [];
  videoready: [videoData: VideoData];
  /** A spherical or stereoscopic video is now drawn in another way. */
  webglsettingschanged: [];
};

/** Events for the host page. The player's own modules and controls get them, too. */
type ApiEvents = {
  CONNECTION_ISSUE: [];
  SHARE_CLICKED: [];
  SIZE_CLICKED: [isWide: boolean];
  SUBSCRIBE: [...details: unknown[]];
  UNSUBSCRIBE: [...details: unknown[]];
  captionschanged: [track?: unknown];
  WATCH_LATER_ERROR: [error: unknown];
  WATCH_LATER_VIDEO_ADDED: [];
  WATCH_LATER_VIDEO_REMOVED: [];
  /** A card of the creator's end screen was shown. */
  endscreenelementshown: [id: string];
  endscreenelementhidden: [id: string];
  onAdAnnounce: [announced?: unknown];
  onAdComplete: [];
  onAdEnd: [];
  /** The player shows another ad. */
  onAdInfoChange: [info: object];
  onAdMetadataAvailable: [metadata: object];
  onAdSkip: [];
  onAdStart: [];
  onAdStateChange: [state: number];
  onApiChange: [type?: PlayerType];
  onAutonavCoundownStarted: [durationMs: number];
  onAutonavChangeRequest: [on: boolean];
  onAutonavPauseRequest: [pause: boolean];
  onCaptionsTrackListChanged: [];
  onCollapseMiniplayer: [];
  onCueRangeEnter: [id: string];
  onCueRangeExit: [id: string];
  onCueRangeMarkersUpdated: [ranges: readonly CueRange[]];
  onCueRangesAdded: [ranges: readonly CueRange[]];
  onCueRangesRemoved: [ranges: readonly CueRange[]];
  onDetailedError: [error: PlayerErrorInfo];
  onDompaused: [];
  onError: [code: number];
  onFeedbackArticleRequest: [...details: unknown[]];
  onFeedbackStartRequest: [...details: unknown[]];
  onFullscreenChange: [change: object];
  onFullscreenToggled: [isFullscreen: boolean];
  onHideControls: [];
  onShowControls: [];
  onKeyPress: [key: object];
  onLoadProgress: [fraction: number];
  onLoadedMetadata: [];
  onLogToGel: [entry: { payload_name: string; payload: Record<string, unknown> }];
  onPlaShelfInfoCardsReady: [shelf: object];
  onPlayVideo: [request: object];
  onPlaybackAudioChange: [name: string | undefined];
  onPlaybackQualityChange: [quality: string];
  onPlaybackRateChange: [rate: number];
  onPlaylistIndex: [index: number];
  onPlaylistNext: [];
  onPlaylistPrevious: [];
  onPlaylistUpdate: [];
  onQrxReceiversChange: [];
  onReloadRequired: [];
  onSharePanelOpened: [];
  onStateChange: [state: number];
  onVeskoStateChange: [];
  /** The part of the picture that no control covers has changed. */
  onVideoAreaChange: [];
  onVideoDataChange: [change: { type: VideoDataChangeReason; playertype: PlayerType }];
  onVideoProgress: [seconds: number];
  onVolumeChange: [change: VolumeState & { volumeChangedByUser?: boolean }];
  onZvShowToast: [...details: unknown[]];
  /** The page should show this part of an ad beside the player. */
  updatevantorcompanion: [companion: object];
};

/** All events of the player with their arguments. Add new ones here. */
export type PlayerEventMap = CueRangeEvents & InternalEvents & ApiEvents;

export type PlayerEvent = keyof PlayerEventMap & string;
