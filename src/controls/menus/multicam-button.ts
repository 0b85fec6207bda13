import { OneShotTimer } from '../../base/timing/timers';
import { PlayerTypes } from '../../base/values/player-numbers';
import { getPlayerConfig, getPresentingPlayerState } from '../../player/modules/player-facade';
import { StateFlag } from '../../player/state/player-state';
import { getLocalizedMessage } from '../../player/view/messages';
import { makeSwitchCameraIcon } from '../../ui/icons';
import type { VideoData } from '../../videodata/video-data';
import { ControlButton } from '../buttons/control-button';
import type { ControlsHost } from '../controls-host';

const HINT_DELAY_MS = 400;

/**
 * Opens the list of cameras. The tooltip shows the current camera. Once per video, a hint says that there are more
 * cameras.
 */
export class MulticamButton extends ControlButton {
  /** Id of the main video for which the hint was shown. The hint isn't shown again for that video. */
  private hintedVideoId: string | undefined;
  private readonly hintTimer = this.registerDisposable(
    new OneShotTimer(() => this.showMoreCamerasHint(), HINT_DELAY_MS),
  );

  constructor(host: ControlsHost) {
    super(host, {
      tag: 'button',
      classes: ['zvp-multicam-button', 'zvp-button'],
      attributes: {
        title: '{{title}}',
        'aria-haspopup': 'true',
        'data-preview': '{{preview}}',
        'data-tooltip-text': '{{text}}',
      },
      children: [makeSwitchCameraIcon()],
    });
    for (const event of ['presentingplayerstatechange', 'videodatachange', 'videoplayerreset'] as const) {
      this.playerEvents.listen(event, () => this.updateMulticamButton());
    }
    this.listen('click', () => host.menus.use(this.element, ({ cameras }) => cameras.toggle(this.element)));
    this.updateMulticamButton();
  }

  private updateMulticamButton(): void {
    const { api } = this;
    const videoData = api.getVideoData();
    const state = getPresentingPlayerState(api);
    const type = api.getPresentingPlayerType();
    const isRunning = state.isEffectivelyPlaying() || state.hasStateFlag(StateFlag.Paused);
    // If another camera has failed, the button stays, because no other one leads back to the video.
    const isLost = state.isError() && type === PlayerTypes.Camera;
    // A TV always shows the first camera, so the button is hidden while a TV plays the video.
    const isHere = type !== PlayerTypes.Remote;
    this.setComponentVisible((isRunning || isLost) && isHere && Boolean(videoData?.multifeedMetadataList.length));
    if (this.visible) {
      this.describeCamera(videoData!);
      if (this.getMainVideoId() !== this.hintedVideoId) this.hintTimer.startTimerIfIdle();
    } else {
      this.hintTimer.stop();
      this.host.tooltip.hideTooltipWithin(this.element);
    }
  }

  private describeCamera(videoData: VideoData): void {
    const { multifeedMetadataList: feeds, videoId } = videoData;
    const index = feeds.findIndex(({ id }) => id === videoId);
    const position = { CAMERA_INDEX: index + 1, CAMERA_COUNT: feeds.length };
    const text = `${getLocalizedMessage('ZVP_MULTICAM_INDEX', position)}\n${feeds[index]?.title}`;
    const preview = videoData.getThumbnailUrlByName(getPlayerConfig(this.api), 'default.jpg');
    this.update({ preview, text: index < 0 ? null : text });
    this.setTitle(getLocalizedMessage('ZVP_SWITCH_CAMERA'));
  }

  private getMainVideoId(): string | undefined {
    return this.api.application.players.getMainVideoData().videoId;
  }

  private showMoreCamerasHint(): void {
    this.hintedVideoId = this.getMainVideoId();
    this.host.tooltip.showTooltipStatus(this.element, getLocalizedMessage('ZVP_MORE_CAMERAS_AVAILABLE'));
  }
}
