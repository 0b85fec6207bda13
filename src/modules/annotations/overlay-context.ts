import type { PlayerModuleApi } from '../../player/api/module-api';
import type { PlayerEventMap } from '../../player/app/player-event-map';
import type { PlayerType } from '../../player/video/player-context';
import type { VideoData } from '../../videodata/video-data';
import type { IvEventLogger } from './iv-event-logger';

export type CardTeaser = PlayerEventMap['cardsteasershow'][0];

/** What the cards report to the module. */
export interface AnnotationsHost {
  /** Called when cards were added or removed, and when the drawer has opened or closed. */
  raiseCardStateChange(): void;
  /** Shows a teaser, a short text beside the cards' button. Without `teaser`, hides the current one. */
  raiseTeaserEvent(teaser?: CardTeaser): void;
}

/** Shared by everything that the annotations of one video show. */
export interface OverlayContext {
  readonly api: PlayerModuleApi;
  readonly host: AnnotationsHost;
  readonly logger: IvEventLogger;
  readonly videoData: VideoData;
  /** The player that plays the annotated video. Later, another player may be shown, such as that of an ad. */
  readonly playerType: PlayerType;
}
