import type { Size } from '../../base/values/geometry';
import type { AppStates } from '../../base/values/player-numbers';
import type { VideoData } from '../../videodata/video-data';
import type { PlayabilityStatus } from '../../videodata/video-record-types';
import type { CueRange } from '../cues/cue-range';
import type { PlayerErrorInfo } from '../state/playback-error';
import type { PlayerStateChange } from '../state/player-state';
import type { PlayerContext, PlayerType, VideoDataChangeReason } from '../video/player-context';
import type { VolumeState } from './application-context';

/** A cue range of a namespace was entered ("crn_") or left ("crx_"). */
type CueRangeEvents = { [name in `crn_${string}` | `crx_${string}`]: [range: CueRange] };

/** Heard inside the player, by its modules and controls. Trusted pages hear a few, which `player-events.ts` names. */
type InternalEvents = {
  /** Ads will come at this second, or after the video (-1). "discardadnotify" takes it back. */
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
  /** The countdown to the next video shows or hides. */
  autonavvisibility: [];
  beginseeking: [];
  endseeking: [];
  /** It may come later than the end of the video. */
  endscreenshown: [];
  seekto: [seconds: number];
  /** The drawer opened (1) or closed (0), or there are other cards. */
  cardstatechange: [state: 0 | 1];
  cardsteasershow: [teaser: { teaserText: string; durationMs: number }];
  cardsteaserhide: [];
  /** The bars are there. */
  controlsready: [];
  /** They are lost, or so late that nobody should wait for them. */
  controlsmissing: [];
  /** So are their menus. */
  menusready: [];
  captionssettingschanged: [settings?: unknown];
  cuerangemarkersupdated: [ranges: readonly CueRange[]];
  cuerangesadded: [ranges: readonly CueRange[]];
  cuerangesremoved: [ranges: readonly CueRange[]];
  fullscreentoggled: [isFullscreen: boolean];
  /** The host page listens to this event, or asks for this module's options. */
  hostinterest: [name: string];
  initializingmode: [];
  internalAbandon: [];
  /** The service has told anew whether a live video runs. */
  livestatedata: [status: PlayabilityStatus];
  liveviewshift: [data: unknown];
  loopchange: [loop: boolean];
  minimized: [];
  mutedautoplaychange: [mutedAutoplay: boolean];
  /** The slate of a live video that doesn't run was shown or hidden. */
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
  /** The viewer asks for what follows an announcement that plays before the video. */
  zvoprerollinternstitialnext: [];
  videoready: [videoData: VideoData];
  /** The picture of a spherical or stereoscopic video is drawn in another way. */
  webglsettingschanged: [];
};

/** Told to the host page, too. */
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
  /** A card of the creator's end screen comes or goes. */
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
  /** What the page shall show beside the player. */
  updatevantorcompanion: [companion: object];
};

/** Every event of the player with its arguments. Who raises a new one adds it here. */
export type PlayerEventMap = CueRangeEvents & InternalEvents & ApiEvents;

export type PlayerEvent = keyof PlayerEventMap & string;
