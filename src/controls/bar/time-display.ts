/*
 * Keeps the time texts or the live badge in step with the player. Player events and outside
 * callers lead to `updateTimeDisplay`, which first decides from the width and the state whether
 * there is anything to show. Only then does it ask for the progress and pass it to `showTimes` or
 * to the badge. Both remember what they showed last and leave the page alone if nothing has
 * changed, so frequent calls cost little.
 */
import { setElementClass } from '../../base/dom/element-classes';
import { formatTime, getMessage } from '../../base/page/message-table';
import { getPresentingPlayerState } from '../../player/modules/player-facade';
import { StateFlag } from '../../player/state/player-state';
import { passFocusOn } from '../../ui/focus-passing';
import { ControlButton } from '../buttons/control-button';
import { minimumWidths } from '../buttons/minimum-widths';
import type { ControlsHost } from '../controls-host';
import { PlayerElement } from '../player-element';

/** Shows the position and the length of the video, or a "live" badge for a live stream. */
export class TimeDisplay extends PlayerElement {
  private readonly liveBadge: LiveBadge;
  private isLive = false;
  private playerWidth: number;
  /** The texts that are shown now. The page is changed only if one of the new texts is different. */
  private currentText = '';
  private durationText = '';

  constructor(host: ControlsHost) {
    super(host.api, {
      tag: 'div',
      classes: ['zvp-time-display', 'notranslate'],
      children: [
        { tag: 'span', class: 'zvp-time-current', text: '{{currenttime}}' },
        { tag: 'span', class: 'zvp-time-separator', text: ' / ' },
        { tag: 'span', class: 'zvp-time-duration', text: '{{duration}}' },
      ],
    });
    const { api } = host;
    this.liveBadge = this.registerDisposable(new LiveBadge(host));
    this.liveBadge.attachTo(this.element);
    // The width and the badge must be set before `setLive` below, because that already updates the
    // display.
    this.playerWidth = api.getPlayerSize().width;
    this.playerEvents.listen('presentingplayerstatechange', () => this.updateTimeDisplay());
    this.playerEvents.listen('appresize', ({ width }) => {
      this.playerWidth = width;
      this.updateTimeDisplay();
    });
    this.playerEvents.listen('videodatachange', (_reason, videoData) => this.setLive(videoData.isLivePlayback));
    this.setLive(Boolean(api.getVideoData()?.isLivePlayback));
  }

  private setLive(isLive: boolean): void {
    this.isLive = isLive;
    setElementClass(this.element, 'zvp-live', isLive);
    this.updateTimeDisplay();
  }

  updateTimeDisplay(): void {
    const { api, playerWidth } = this;
    // A live stream that hasn't started has no position, so its badge stays hidden until then.
    const isWaiting = this.isLive && getPresentingPlayerState(api).hasStateFlag(StateFlag.Unstarted);
    const isShown = playerWidth >= minimumWidths.times && !isWaiting;
    this.setComponentVisible(isShown);
    // True only for widths from `times` up to just below `timesBesideSlider`: at 399 pixels the
    // class is set, at 400 it isn't.
    const makesRoom = isShown && playerWidth < minimumWidths.timesBesideSlider;
    setElementClass(this.element, 'zvp-time-display-allow-autohide', makesRoom);
    // The texts may grow old while hidden. That does no harm, because the call that shows the
    // element again also goes on to write them.
    if (!isShown) return;
    const { current, duration, isPeggedToLive } = api.getProgressState();
    if (this.isLive) this.liveBadge.showPosition(isPeggedToLive);
    else this.showTimes(formatTime(current), formatTime(duration));
  }

  /**
   * When 1:05 becomes 1:06, only the position is written, and the duration stays untouched.
   */
  private showTimes(current: string, duration: string): void {
    if (current !== this.currentText) this.updateValue('currenttime', current);
    if (duration !== this.durationText) this.updateValue('duration', duration);
    this.currentText = current;
    this.durationText = duration;
  }
}

/** Shows whether a live stream plays at its newest moment. If it doesn't, a click seeks there. */
class LiveBadge extends ControlButton {
  /**
   * Null until the first report, so that the first call of `showPosition` takes effect with either
   * value.
   */
  private isAtHead: boolean | null = null;

  constructor(host: ControlsHost) {
    super(
      host,
      {
        tag: 'button',
        classes: ['zvp-live-badge', 'zvp-button'],
        attributes: { disabled: 'true', title: '{{title}}' },
        text: getMessage('ZVP_LIVE'),
      },
      { hasTooltip: false },
    );
    this.listen('click', () => {
      // Infinity stands for the newest moment, whatever the stream's length is now. Playing must
      // be asked for as well, in case the stream is paused.
      this.api.seekTo(Number.POSITIVE_INFINITY);
      this.api.playVideo();
    });
  }

  showPosition(isAtHead: boolean): void {
    if (isAtHead === this.isAtHead) return;
    this.isAtHead = isAtHead;
    // Must happen before the button is disabled, because a disabled button can't keep the
    // keyboard's focus.
    if (isAtHead) passFocusOn(this.element);
    (this.element as HTMLButtonElement).disabled = isAtHead;
    this.setTooltip(!isAtHead);
    this.setTitle(isAtHead ? null : getMessage('ZVP_GOTO_LIVE_TOOLTIP'));
  }
}
