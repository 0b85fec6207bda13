import type { Size } from '../../base/values/geometry';
import { PlayerTypes } from '../../base/values/player-numbers';
import { isPictureInPictureSupported } from '../../media/picture-in-picture';
import { getPlayerConfig, getPresentingPlayerState } from '../../player/modules/player-facade';
import { Layer } from '../../player/view/layers';
import { DragTracker } from '../../ui/drag-tracker';
import { FadeAnimation } from '../../ui/fade-animation';
import { UiElement } from '../../ui/ui-component';
import { AirplayButton } from '../buttons/airplay-button';
import { FullscreenButton } from '../buttons/fullscreen-button';
import { LogoButton } from '../buttons/logo-button';
import { MiniplayerButton } from '../buttons/miniplayer-button';
import { MuteButton } from '../buttons/mute-button';
import { NextPreviousButton } from '../buttons/next-previous-button';
import { PipButton } from '../buttons/pip-button';
import { PlayButton } from '../buttons/play-button';
import { RemoteButton } from '../buttons/remote-button';
import { SizeButton } from '../buttons/size-button';
import { SubtitlesButton } from '../buttons/subtitles-button';
import { VolumePanel } from '../buttons/volume-panel';
import type { ControlsHost } from '../controls-host';
import { MulticamButton } from '../menus/multicam-button';
import { SettingsButton } from '../menus/settings/settings-button';
import { PlayerElement } from '../player-element';
import { ProgressBar } from '../progress/progress-bar';
import { DynamicBottomGradient } from './bottom-gradient';
import { ProgressRefresh } from './progress-refresh';
import { TimeDisplay } from './time-display';
import { UnseenButtons } from './unseen-buttons';

const SHOW_MS = 250;
const HIDE_MS = 100;

const MARGIN = 12;
const BIG_MARGIN = 24;
const MINIMUM_WIDTH = 100;

/**
 * The bar at the lower edge of the player: the progress bar, and below it two groups of buttons. `DesktopChrome` adds
 * the buttons and times in several short steps.
 */
export class ControlBar extends PlayerElement {
  private readonly config = getPlayerConfig(this.api);
  private readonly controls = this.namedElements['zvp-chrome-controls'];
  private readonly leftGroup = this.namedElements['zvp-left-controls'];
  private readonly rightGroup = this.namedElements['zvp-right-controls'];
  private readonly gradient = this.createGradient();
  private readonly fades: readonly FadeAnimation[] = [this.gradient, this].map((element) =>
    this.registerDisposable(new FadeAnimation(element, SHOW_MS, false, HIDE_MS)),
  );
  private readonly progressBar = this.registerDisposable(new ProgressBar(this.host));
  private muteButton: MuteButton | null = null;
  private logoButton: LogoButton | null = null;
  private refresh!: ProgressRefresh;

  private playerSize!: Size;
  /** Margin, width and mode of the last layout. While they stay the same, the bar isn't laid out anew. */
  private layoutKey = '';

  constructor(private readonly host: ControlsHost) {
    super(host.api, {
      tag: 'div',
      class: 'zvp-chrome-bottom',
      children: [
        {
          tag: 'div',
          class: 'zvp-chrome-controls',
          children: [
            { tag: 'div', class: 'zvp-left-controls' },
            { tag: 'div', class: 'zvp-right-controls' },
          ],
        },
      ],
    });
    this.progressBar.attachTo(this.element, 0);
    this.addPreviews();
  }

  private add<E extends UiElement>(parent: Node, child: E): E {
    child.attachTo(parent);
    return this.registerDisposable(child);
  }

  private createGradient(): UiElement {
    const isDynamic = this.config.experiments.isEnabled('html5_player_dynamic_bottom_gradient');
    const gradient = isDynamic
      ? new DynamicBottomGradient(this.host)
      : new UiElement({ tag: 'div', class: 'zvp-gradient-bottom' });
    return this.host.addToLayer(Layer.BottomBar, gradient);
  }

  /**
   * Adds the preview pictures that are shown while the viewer drags the play head. They move up when the progress bar
   * gets higher.
   */
  private addPreviews(): void {
    this.host.menus.whenReady((module) => {
      const filmstrip = module.addPreviews(this.host);
      this.progressBar.subscribe('height-change', filmstrip.setLift, filmstrip);
    });
  }

  addLeftControls(): void {
    const { config, host, leftGroup } = this;
    this.add(leftGroup, new NextPreviousButton(host, false));
    if (!config.playbackUiDisabled) this.add(leftGroup, new PlayButton(host));
    this.add(leftGroup, new NextPreviousButton(host, true));

    if (!config.usesMediaVolume) this.muteButton = this.add(leftGroup, new MuteButton(host));
  }

  /** Adds the volume slider and the times. From then on, the times and the progress bar are redrawn during playback. */
  addTimes(): void {
    const { api, host, playerEvents } = this;
    const timeDisplay = this.addSliderAndTimes();
    this.registerDisposable(new UnseenButtons(this.leftGroup));
    this.refresh = this.registerDisposable(new ProgressRefresh(host, this.progressBar, timeDisplay));

    this.playerSize = api.getPlayerSize();
    playerEvents.listen('appresize', (size) => {
      this.playerSize = size;
      this.layout();
    });
    playerEvents.listen('fullscreentoggled', () => this.layout());
    playerEvents.listen('videodatachange', () => this.layout());
    this.layout();
  }

  /** Puts the volume slider and the times into one box, because they share the room that the buttons leave. */
  private addSliderAndTimes(): TimeDisplay {
    const { config, host, leftGroup, muteButton } = this;
    const box = leftGroup.appendChild(document.createElement('div'));
    box.className = 'zvp-volume-and-times';
    if (muteButton && config.supportsMute) this.addVolumePanel(box, muteButton.element);
    return this.add(box, new TimeDisplay(host));
  }

  /**
   * Adds the volume slider. It opens when the pointer enters the mute button, and closes when the pointer leaves the
   * whole left group.
   */
  private addVolumePanel(box: HTMLElement, muteButton: HTMLElement): void {
    const panel = this.add(box, new VolumePanel(this.host, this.element));
    const opener = this.registerDisposable(new DragTracker(muteButton));
    const closer = this.registerDisposable(new DragTracker(this.leftGroup));
    opener.subscribe('hoverstart', () => panel.setVolumeHover(true));
    closer.subscribe('hoverend', () => panel.setVolumeHover(false));
  }

  addRightControls(): void {
    const { config, host, rightGroup } = this;
    const hasMiniplayer = config.experiments.isEnabled('vantor_miniplayer_button');
    this.add(rightGroup, new SubtitlesButton(host));
    this.add(rightGroup, new SettingsButton(host));
    this.add(rightGroup, new MulticamButton(host));
    const hasLogo = config.showLogoButton || this.isDni();
    this.logoButton = hasLogo ? this.add(rightGroup, new LogoButton(host)) : null;
    if (hasMiniplayer) this.add(rightGroup, new MiniplayerButton(host));
    this.add(rightGroup, new SizeButton(host));
    if (config.castEnabled) this.add(rightGroup, new RemoteButton(host));
    if (config.airplayAvailable) this.add(rightGroup, new AirplayButton(host));
    if (isPictureInPictureSupported() && !hasMiniplayer) this.add(rightGroup, new PipButton(host));
    this.add(rightGroup, new FullscreenButton(host));
  }

  /** Returns true for a kind of video that sets the bar's background colour and has a bar without margins. */
  private isDni(): boolean {
    return Boolean(this.api.getVideoData()?.isDni);
  }

  /** Returns the free space to the left and to the right of the bar, in pixels. */
  getControlBarMargin(): number {
    if (this.isDni()) return 0;
    return this.host.isBigMode() ? BIG_MARGIN : MARGIN;
  }

  getControlBarWidth(): number {
    return Math.max(this.playerSize.width - 2 * this.getControlBarMargin(), MINIMUM_WIDTH);
  }

  private layout(): void {
    const videoData = this.api.getVideoData();
    this.controls.style.backgroundColor = videoData?.isDni ? videoData.dniColor : '';

    const margin = this.getControlBarMargin();
    const width = this.getControlBarWidth();
    const isBig = this.host.isBigMode();
    const key = [margin, width, isBig].join();
    if (key !== this.layoutKey) {
      this.layoutKey = key;
      this.element.style.left = `${margin}px`;
      this.element.style.width = `${width}px`;
      Object.assign(this.progressBar, { leftOffset: margin, width, bigMode: isBig });
      this.progressBar.layoutProgressBar();
      this.host.tooltip.tooltipMaxWidth = width;
    }
    this.refresh.update();
  }

  endFade(): void {
    for (const fade of this.fades) fade.stop();
  }

  /**
   * Shows or hides the bar. Before the video has started, the bar stays hidden, because there is nothing to control
   * except a second screen.
   */
  setControlBarHidden(hidden: boolean): void {
    const isRemote = this.api.getPresentingPlayerType() === PlayerTypes.Remote;
    if (!hidden && !isRemote && getPresentingPlayerState(this.api).isNotStarted()) return;
    const wasVisible = this.visible;
    for (const fade of this.fades) {
      if (hidden) fade.hide();
      else fade.show();
    }
    this.muteButton?.setControlsShown(!hidden);
    this.logoButton?.setControlsShown(!hidden);
    if (hidden) this.host.tooltip.hideTooltipWithin(this.element);
    else if (!wasVisible) this.refresh.update();
  }
}
