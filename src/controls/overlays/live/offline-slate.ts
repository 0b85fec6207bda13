/*
 * Shows a slate over the player, depending on two inputs: the latest status from the service and
 * the state of the player. Each status replaces the stored renderer and offline flag, refreshes
 * texts, picture and reminder button, and then checks visibility. A change of player state checks
 * visibility alone. While a countdown runs, a one-second timer calls the text update again, which
 * restarts the timer until no time is left. Other code learns of a change in visibility through
 * the event "offlineslatestatechange".
 */
import { setElementClass } from '../../../base/dom/element-classes';
import { formatTime } from '../../../base/page/message-table';
import { OneShotTimer } from '../../../base/timing/timers';
import type { PlayerModuleApi } from '../../../player/api/module-api';
import { getPresentingPlayerState } from '../../../player/modules/player-facade';
import { StateFlag } from '../../../player/state/player-state';
import { setBackgroundImage } from '../../../ui/background-image';
import { makeLiveIcon } from '../../../ui/icons';
import { formattedTextToPlainText } from '../../../videodata/formatted-text';
import type { OfflineSlateRenderer, PlayabilityStatus } from '../../../videodata/video-record-types';
import { PlayerElement } from '../../player-element';
import { ReminderButton } from './reminder-button';

/** From 24 hours until 23:59 hours before the start, the slate shows only a special text. Both limits in seconds. */
const FINAL_DAY_START = 86_400;
/**
 * This limit itself lies outside the final day: 86,341 seconds before the start still count,
 * 86,340 don't.
 */
const FINAL_DAY_END = 86_340;

/**
 * Covers the picture of a live video whose broadcast hasn't begun or is interrupted, and counts down to its start. All
 * its data comes with the event "livestatedata".
 */
export class OfflineSlate extends PlayerElement {
  /**
   * Null if the latest status had no slate data. The slate is then hidden, and a pending countdown
   * tick ends without effect.
   */
  private renderer: OfflineSlateRenderer | null = null;
  private isStreamOffline = false;
  /**
   * Made when action buttons first arrive and kept from then on, because it holds the viewer's
   * choice between two statuses.
   */
  private reminderButton: ReminderButton | null = null;
  /**
   * Fires once per start, and the callback itself decides whether another second follows. It is
   * registered so that it goes away together with the slate.
   */
  private readonly countdownTimer = this.registerDisposable(
    new OneShotTimer(this.updateOfflineSlateCountdown, 1000, this),
  );

  constructor(api: PlayerModuleApi) {
    super(api, {
      tag: 'div',
      class: 'zvp-offline-slate',
      children: [
        {
          tag: 'div',
          class: 'zvp-offline-slate-bar',
          children: [
            { tag: 'span', class: 'zvp-offline-slate-icon', children: [makeLiveIcon()] },
            { tag: 'span', class: 'zvp-offline-slate-buttons' },
            {
              tag: 'span',
              class: 'zvp-offline-slate-messages',
              children: [
                { tag: 'div', class: 'zvp-offline-slate-main-text', text: '{{maintext}}' },
                { tag: 'div', class: 'zvp-offline-slate-subtitle-text', text: '{{subtitletext}}' },
              ],
            },
          ],
        },
        {
          tag: 'div',
          class: 'zvp-offline-slate-final-day',
          children: ['Dawn of', 'The Final Day', '-24 Hours Remain-'].map((text, i) => ({
            tag: 'div',
            class: `zvp-offline-slate-final-day-line-${i + 1}`,
            text,
          })),
        },
      ],
    });
    // There is no status yet, so the slate starts hidden. `visible` must be right from the
    // beginning, because later changes are judged against it.
    this.hide();
    this.playerEvents.listen('presentingplayerstatechange', () => this.updateOfflineSlateVisibility());
    this.playerEvents.listen('livestatedata', (status) => this.applyOfflineSlateStatus(status));
  }

  /** Returns the announced start in seconds since 1970, or 0 if it is unknown. */
  getScheduledStart(): number {
    // The start arrives as text. Missing or unreadable text parses to NaN, which `|| 0` turns into
    // 0, a time long past, so neither the countdown nor the final day applies.
    return Number.parseInt(this.renderer?.scheduledStartTime ?? '', 10) || 0;
  }

  /**
   * Both fields are set first, because the text update reads `this.renderer`. Visibility comes
   * last, so the slate appears with its new content already in place.
   */
  private applyOfflineSlateStatus({ status, liveStreamability }: PlayabilityStatus): void {
    const renderer = liveStreamability?.liveStreamabilityRenderer?.offlineSlate?.liveStreamOfflineSlateRenderer;
    this.renderer = renderer ?? null;
    this.isStreamOffline = status?.toUpperCase() === 'LIVE_STREAM_OFFLINE';
    // Without a renderer the old content stays in the elements, but the visibility check below
    // hides the slate.
    if (renderer) this.showRenderer(renderer);
    this.updateOfflineSlateVisibility();
  }

  private showRenderer({ thumbnail, actionButtons }: OfflineSlateRenderer): void {
    this.updateOfflineSlateCountdown();
    // Judged when a status arrives, not at each tick of the countdown. The class therefore changes
    // with the next status after a limit is passed.
    const secondsLeft = this.getScheduledStart() - Date.now() / 1000;
    const isFinalDay = secondsLeft > FINAL_DAY_END && secondsLeft <= FINAL_DAY_START;
    setElementClass(this.element, 'zvp-offline-slate-show-final-day', isFinalDay);
    this.showPicture(thumbnail);
    if (actionButtons) this.reminderButton ??= this.createReminderButton();
    // Runs even if the status has no action buttons: an existing button then gets undefined and
    // hides. Just the first of the buttons is used.
    this.reminderButton?.setReminderRenderer(actionButtons?.[0]);
  }

  /** Shows the widest of the available pictures. */
  private showPicture(thumbnail: OfflineSlateRenderer['thumbnail']): void {
    // The width must be strictly greater to win, so the first of several equally wide pictures is
    // taken. For widths 120, 480 and 480 that is the second one.
    const best = { url: '', width: 0 };
    for (const { url, width } of thumbnail?.thumbnails ?? [])
      if (width > best.width) Object.assign(best, { url, width });
    // An empty list keeps the current picture. If the field is missing altogether, the empty
    // address removes the picture.
    if (best.url || !thumbnail) setBackgroundImage(this.element, best.url);
  }

  private createReminderButton(): ReminderButton {
    const button = this.registerDisposable(new ReminderButton(this.api));
    button.attachTo(this.namedElements['zvp-offline-slate-buttons']);
    return button;
  }

  private updateOfflineSlateVisibility(): void {
    const isShown = this.isStreamOffline && this.renderer !== null && this.isPlaybackWaiting();
    // Statuses arrive again and again with the same result. Stopping here keeps the event to real
    // changes.
    if (isShown === this.visible) return;
    this.setComponentVisible(isShown);
    this.api.application.events.raiseInternalEvent('offlineslatestatechange', isShown);
  }

  /**
   * Tells whether the player is held up by the broadcast. A paused video that isn't buffering
   * doesn't count, nor does one that plays normally.
   */
  private isPlaybackWaiting(): boolean {
    const state = getPresentingPlayerState(this.api);
    const videoData = this.api.getVideoData();
    // One of the two flags is enough: a video that has ended waits just as one that hasn't
    // started.
    const isWaiting = state.isBuffering() || state.hasStateFlag(StateFlag.Ended | StateFlag.Unstarted);
    if (!videoData?.isLivePlayback || !isWaiting) return false;
    // Returns false if the viewer watches an earlier part of the stream, which is possible even while the broadcast is
    // interrupted.
    return !state.isPlaying() || videoData.isLiveWithoutDvr() || this.api.isPeggedToLive(true);
  }

  private updateOfflineSlateCountdown(): void {
    const { renderer } = this;
    if (!renderer) return;
    // The clock is cut to whole seconds to give `formatTime` a whole number. With 65 seconds left
    // the text is 1:05, a second later 1:04. At 0, or if no countdown is allowed, the main text
    // appears.
    const secondsLeft = renderer.canShowCountdown ? this.getScheduledStart() - Math.floor(Date.now() / 1000) : 0;
    const mainText = secondsLeft > 0 ? formatTime(secondsLeft) : formattedTextToPlainText(renderer.mainText);
    this.setOfflineSlateTexts(mainText, formattedTextToPlainText(renderer.subtitleText));
    // A new status can arrive between two ticks, so only an idle timer is started here. If the new
    // data has no countdown, the pending tick is stopped.
    if (secondsLeft > 0) this.countdownTimer.startTimerIfIdle();
    else this.countdownTimer.stop();
  }

  private setOfflineSlateTexts(maintext: string, subtitletext: string): void {
    this.update({ maintext, subtitletext });
    // Without a subtitle the main text stands alone, and the class lets the style sheet lay it out
    // differently.
    setElementClass(this.element, 'zvp-offline-slate-single-text-line', subtitletext === '');
  }
}
