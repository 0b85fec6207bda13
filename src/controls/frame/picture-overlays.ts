import { Disposable } from '../../base/events/disposable';
import { userAgentContains } from '../../base/page/user-agent';
import type { Size } from '../../base/values/geometry';
import { getModuleManager, getPlayerConfig, getPresentingPlayerState } from '../../player/modules/player-facade';
import { type PlayerState, StateFlag } from '../../player/state/player-state';
import { Layer } from '../../player/view/layers';
import type { UiElement } from '../../ui/ui-component';
import type { PlayerConfig } from '../../videodata/player-config';
import { ReplayButton } from '../buttons/replay-button';
import { WatermarkLink } from '../buttons/watermark-link';
import type { ControlsHost } from '../controls-host';
import { CuedThumbnailOverlay } from '../overlays/cued-overlay';
import { ErrorScreen } from '../overlays/error-screen';
import { OfflineSlateOwner } from '../overlays/live/offline-slate-owner';
import { LoadingSpinner } from '../overlays/loading-spinner';
import { PaidPromotionOverlay } from '../overlays/paid-promotion-notice';
import { SkipIntroButton } from '../overlays/skip-intro-button';
import { UnmuteButton } from '../overlays/unmute-button';
import { PersistentAdProgressBar } from '../progress/ad-progress-line';

interface OverlayRule {
  readonly layer: Layer;
  /** Returns whether the player needs this overlay. If missing, every player has it. */
  readonly isWanted?: (config: PlayerConfig) => boolean;
  readonly make: (host: ControlsHost) => UiElement;
}

/** Overlays that follow the player's events by themselves, so that nothing here has to call them. */
const overlayRules: readonly OverlayRule[] = [
  { layer: Layer.Overlay, make: ({ api }) => new CuedThumbnailOverlay(api) },
  { layer: Layer.Overlay, isWanted: () => !userAgentContains('tizen'), make: ({ api }) => new LoadingSpinner(api) },
  { layer: Layer.Overlay, make: ({ api }) => new PaidPromotionOverlay(api) },
  {
    layer: Layer.Overlay,
    isWanted: (config) => config.showSkipIntroButton,
    make: ({ api }) => new SkipIntroButton(api),
  },
  { layer: Layer.Overlay, make: ({ api }) => new PersistentAdProgressBar(api) },
  { layer: Layer.Watermark, isWanted: (config) => config.showWatermark, make: (host) => new WatermarkLink(host) },
  { layer: Layer.BottomBar, isWanted: (config) => config.controlsMode === '3', make: (host) => new ReplayButton(host) },
];

/** If the player is lower than this, in pixels, the title is hidden beside an error, a countdown or captions. */
const MINIMUM_HEIGHT_FOR_TITLE = 160;

/** Creates everything over the picture except for bars and menus. */
export class PictureOverlays extends Disposable {
  readonly unmuteButton: UnmuteButton;
  readonly offlineSlate: OfflineSlateOwner;
  private errorScreen: ErrorScreen | null = null;

  constructor(private readonly host: ControlsHost) {
    super();
    const { api } = host;
    for (const { layer, isWanted, make } of overlayRules) {
      if (!isWanted || isWanted(getPlayerConfig(api))) host.addToLayer(layer, make(host));
    }
    this.unmuteButton = host.addToLayer(Layer.UnmuteButton, new UnmuteButton(api));
    // The slate is created after the spinner, so that it covers the spinner.
    this.offlineSlate = this.registerDisposable(new OfflineSlateOwner(api));
    const config = getPlayerConfig(api);
    if (config.isEmbeddedPage() && config.showRelatedVideos) {
      host.menus.whenReady((module) => module.addPauseOverlay(host));
    }
  }

  showError({ errorInfo }: PlayerState): void {
    if (errorInfo) {
      this.errorScreen ??= this.host.addToLayer(Layer.Overlay, new ErrorScreen(this.host.api));
      this.errorScreen.showError(errorInfo);
    } else {
      this.errorScreen?.dispose();
      this.errorScreen = null;
    }
  }

  /** Returns true in a low player if an error, the countdown to a live event or captions need the title's place. */
  needPlaceOfTitle({ height }: Size): boolean {
    if (height >= MINIMUM_HEIGHT_FOR_TITLE) return false;
    const { api } = this.host;
    const state = getPresentingPlayerState(api);
    const hasCaptions =
      !state.isNotStarted() && !state.hasStateFlag(StateFlag.Ended) && getModuleManager(api).captions.areOn();
    return hasCaptions || state.isError() || this.offlineSlate.isOfflineSlateShown();
  }

  resize(size: Size): void {
    this.errorScreen?.resizeErrorScreen(size);
  }
}
