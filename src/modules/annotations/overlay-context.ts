import type { PlayerModuleApi } from '../../player/api/module-api';
import type { PlayerEventMap } from '../../player/app/player-event-map';
import type { PlayerType } from '../../player/video/player-context';
import type { VideoData } from '../../videodata/video-data';
import type { IvEventLogger } from './iv-event-logger';

export type CardTeaser = PlayerEventMap['cardsteasershow'][0];

/** What the cards tell the module about themselves. */
export interface AnnotationsHost {
  /** There are other cards, or the drawer opened or closed. */
  raiseCardStateChange(): void;
  /** Without a teaser, the one on the screen goes. */
  raiseTeaserEvent(teaser?: CardTeaser): void;
}

/** What everything that one annotation document puts over the video has in common. */
export interface OverlayContext {
  readonly api: PlayerModuleApi;
  readonly host: AnnotationsHost;
  readonly logger: IvEventLogger;
  readonly videoData: VideoData;
  /** Of the player whose video this is. Another one may present by now. */
  readonly playerType: PlayerType;
}
