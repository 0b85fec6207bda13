import type { StatsPanel as StatsPanelContract } from '../player/app/application-context';
import type { MenusModule as MenusModuleSlot } from '../player/modules/module-types';
import { getPresentingPlayerState } from '../player/modules/player-facade';
import { PlayerModule } from '../player/modules/player-module';
import { Layer } from '../player/view/layers';
import type { ControlsHost } from './controls-host';
import { Menus } from './menus/menus';
import { PauseOverlay } from './overlays/pause-overlay';
import { StatsPanel } from './overlays/stats/stats-panel';
import { StoryboardFilmstrip } from './progress/filmstrip';
import { StoryboardFramePreview } from './progress/frame-preview';

/** Creates the parts that are needed only once the viewer is active on the player. */
export class MenusModule extends PlayerModule implements MenusModuleSlot {
  override shouldUnloadOnVideoChange(): boolean {
    return false;
  }

  init(): void {
    this.load();
    this.api.application.events.raiseInternalEvent('menusready');
  }

  /** Adds the suggestions over a paused video. They lie behind everything else over the picture. */
  addPauseOverlay(host: ControlsHost): void {
    host.addToLayer(Layer.MoreVideos, new PauseOverlay(host));
  }

  /** Adds the pictures that are shown while the viewer drags the play head. The drag may have begun already. */
  addPreviews(host: ControlsHost): StoryboardFilmstrip {
    const filmstrip = host.addToLayer(Layer.Overlay, new StoryboardFilmstrip(host));
    const framePreview = host.addToLayer(Layer.Overlay, new StoryboardFramePreview(host));
    for (const preview of [filmstrip, framePreview]) preview.followState(getPresentingPlayerState(host.api));
    return filmstrip;
  }

  createMenus(host: ControlsHost): Menus {
    return new Menus(host);
  }

  createStatsPanel(): StatsPanelContract {
    return new StatsPanel(this.api.application);
  }
}
