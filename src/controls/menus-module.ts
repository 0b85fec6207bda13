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

/** Creates the parts that are only needed once the viewer uses the player, such as the menus. */
export class MenusModule extends PlayerModule implements MenusModuleSlot {
  override shouldUnloadOnVideoChange(): boolean {
    return false;
  }

  init(): void {
    this.load();
    this.api.application.events.raiseInternalEvent('menusready');
  }

  /**
   * Adds the suggestions that are shown over a paused video. Everything else over the picture lies in front of them.
   */
  addPauseOverlay(host: ControlsHost): void {
    host.addToLayer(Layer.MoreVideos, new PauseOverlay(host));
  }

  /**
   * Adds the preview pictures that are shown while the viewer drags the play head. Also works if a drag has already
   * begun.
   */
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
