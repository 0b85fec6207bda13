import type { PlayerModuleApi } from '../player/api/module-api';
import { PlayerListeners } from '../player/modules/player-listeners';
import { UiElement, type UiTemplate } from '../ui/ui-component';

/** Base class of elements that are shown over the picture and follow the player's events. */
export class PlayerElement extends UiElement {
  protected readonly playerEvents: PlayerListeners;

  constructor(
    readonly api: PlayerModuleApi,
    template: UiTemplate,
  ) {
    super(template);
    this.playerEvents = this.registerDisposable(new PlayerListeners(api));
  }
}
