import type { Representation } from '../media/representations/representation';
import type { FormattedText } from './formatted-text';

export const latencyClasses = ['UNKNOWN', 'NORMAL', 'LOW', 'ULTRALOW'] as const;
export type LatencyClass = (typeof latencyClasses)[number];

/** The viewer's location as reported by the device. Coordinates are in ten-millionths of a degree. */
export interface LocationInfo {
  latitudeE7?: number;
  longitudeE7?: number;
  clientPermissionState?: number;
  locationRadiusMeters?: number;
  locationOverrideToken?: string;
}

export interface ZenicastConfig {
  playback?: boolean;
  init?: { addresses: string[]; probe: boolean; applianceQueryParams?: unknown };
}

/** Returns the stream that replaces the given one, or nothing to keep it. */
export type StreamRewrite = (stream: Representation, formatId: string) => Representation | null | undefined;

export type CaptionVisibility = 'UNKNOWN' | 'OFF' | 'ON' | 'FORCED_ON';

/**
 * The caption tracks that belong to one audio track. Each index is a position in the service's list of caption tracks.
 */
export interface AudioTrackCaptionMapping {
  audioTrackId?: string;
  captionTrackIndices?: number[];
  hasDefaultTrack?: boolean;
  defaultCaptionTrackIndex?: number;
  hasForcedTrack?: boolean;
  forcedCaptionTrackIndex?: number;
  visibility?: CaptionVisibility;
}

export interface AnnotationsRenderer {
  invideoUrl?: string;
  adsOnly?: boolean;
  allowInPlaceSwitch?: boolean;
  loadPolicy?: string;
}

export interface CaptionTracklistRenderer {
  captionTracks?: {
    baseUrl?: string;
    isTranslatable?: boolean;
    languageCode?: string;
    name?: FormattedText;
    vssId?: string;
    kind?: string;
  }[];
  audioTracks?: AudioTrackCaptionMapping[];
  defaultAudioTrackIndex?: number;
  translationLanguages?: { languageCode?: string; languageName?: FormattedText }[];
  contribute?: { captionsMetadataRenderer?: unknown };
}

export interface InterstitialPod {
  interstitials?: { playerVars?: string }[];
  podConfig?: { playbackPlacement?: string };
}

export interface ReminderRenderer {
  isToggled?: boolean;
  defaultText?: FormattedText;
  toggledText?: FormattedText;
  defaultIcon?: { iconType?: string };
  toggledIcon?: { iconType?: string };
  defaultServiceEndpoint?: { addUpcomingEventReminderEndpoint?: { params?: string } };
  toggledServiceEndpoint?: { removeUpcomingEventReminderEndpoint?: { params?: string } };
}

/** Texts and buttons shown while a broadcast hasn't begun or is interrupted. */
export interface OfflineSlateRenderer {
  mainText?: FormattedText;
  subtitleText?: FormattedText;
  canShowCountdown?: boolean;
  /** When the broadcast should begin, in seconds since 1970. */
  scheduledStartTime?: string;
  thumbnail?: { thumbnails?: { url: string; width: number }[] };
  actionButtons?: { toggleButtonRenderer?: ReminderRenderer }[];
}

export interface PlayabilityStatus {
  status?: string;
  liveStreamability?: {
    liveStreamabilityRenderer?: { offlineSlate?: { liveStreamOfflineSlateRenderer?: OfflineSlateRenderer } };
  };
}

/** The service's structured description of a video. Any part may be missing. */
export interface PlayerResponse {
  playabilityStatus?: PlayabilityStatus;
  videoDetails?: { videoId?: string; thumbnail?: { thumbnails?: { url: string; width: number; height: number }[] } };
  annotations?: { playerAnnotationsUrlsRenderer?: AnnotationsRenderer }[];
  captions?: { playerCaptionsTracklistRenderer?: CaptionTracklistRenderer };
  storyboard?: unknown;
  storyboards?: {
    playerStoryboardSpecRenderer?: { spec?: string };
    playerLiveStoryboardSpecRenderer?: { spec?: string };
  };
  chapterMarkers?: unknown[];
  playbackTracking?: { zuvioRemarketingUrl?: { baseUrl?: string }; norbixRemarketingUrl?: { baseUrl?: string } };
  interstitialPods?: InterstitialPod[];
  paidContentOverlay?: { paidContentOverlayRenderer?: { text?: FormattedText; durationMs?: number | string } };
  endscreen?: { endscreenUrlRenderer?: { url?: string }; endscreenRenderer?: unknown };
}
