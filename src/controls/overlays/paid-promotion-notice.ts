/*
 * Shows a notice when a video with paid promotion starts to play, and keeps count of how long each
 * video's notice was visible. Changes of video data and player state lead to one check, which
 * offers the notice at most once per load of a video. A timer ends the notice and books its time.
 * A change of video fires that timer early, so the time goes to the right video.
 */
import { nowMs } from '../../base/page/page-clock';
import { OneShotTimer } from '../../base/timing/timers';
import type { PlayerModuleApi } from '../../player/api/module-api';
import { getPresentingPlayerState } from '../../player/modules/player-facade';
import { FadeAnimation } from '../../ui/fade-animation';
import { UiElement } from '../../ui/ui-component';
import { PlayerElement } from '../player-element';

const FADE_MS = 100;
/** If the viewer has seen a video's notice for this long, the notice isn't shown again. */
const SEEN_MS = 3000;

/** Says at the start of a video that it contains paid promotion. */
export class PaidPromotionOverlay extends PlayerElement {
  private readonly notice: UiElement;
  private readonly fade: FadeAnimation;
  /**
   * The delay of 0 is never used: each start passes the duration that comes with the video.
   */
  private readonly endTimer = this.registerDisposable(new OneShotTimer(this.endPaidPromotion, 0, this));
  /** How long each notice was visible: milliseconds by video id. */
  private readonly shownTimes = new Map<string, number>();
  /**
   * The video that the notice and its start time belong to. It changes only after a running notice
   * has been ended.
   */
  private videoId = '';
  /**
   * Keeps the notice from starting over when the same video is paused and played again.
   */
  private wasOffered = false;
  private startTime = 0;

  constructor(api: PlayerModuleApi) {
    // Made before `super`, because the notice is part of the template and `this` can't be used
    // yet.
    const notice = new UiElement({
      tag: 'div',
      classes: ['zvp-button', 'zvp-paid-content-overlay-text'],
      text: '{{text}}',
    });
    super(api, {
      tag: 'div',
      class: 'zvp-paid-content-overlay',
      attributes: { 'aria-live': 'assertive', 'aria-atomic': 'true' },
      children: [notice],
    });
    this.notice = this.registerDisposable(notice);
    this.fade = this.registerDisposable(new FadeAnimation(notice, FADE_MS));
    this.playerEvents.listen('videodatachange', () => this.updatePaidPromotion());
    this.playerEvents.listen('presentingplayerstatechange', () => this.updatePaidPromotion());
    this.updatePaidPromotion();
  }

  private updatePaidPromotion(): void {
    const videoData = this.api.getVideoData();
    if (!videoData?.videoId) return;
    if (videoData.videoId !== this.videoId) {
      // Must come before the new id is stored, because the callback books the time under
      // `this.videoId`.
      this.endTimer.fireTimerIfPending();
      this.videoId = videoData.videoId;
      this.wasOffered = false;
    }
    const text = videoData.getPaidContentOverlayText();
    const duration = videoData.getPaidContentOverlayDurationMs();
    // Nothing is marked as offered until text, duration and playback are all there, so a later
    // event can still show the notice. The negated comparison also rejects a duration of NaN.
    if (this.wasOffered || !text || !(duration > 0) || !getPresentingPlayerState(this.api).isPlaying()) return;
    this.wasOffered = true;
    // After 2000 ms in an earlier turn the notice appears again, after 4000 ms it doesn't. The
    // video still counts as offered.
    if (this.getShownTime() >= SEEN_MS) return;
    this.notice.update({ text });
    this.fade.show();
    this.startTime = nowMs();
    this.endTimer.start(duration);
  }

  private getShownTime(): number {
    return this.shownTimes.get(this.videoId) ?? 0;
  }

  private endPaidPromotion(): void {
    this.fade.hide();
    // Adds this turn to the earlier ones: 2000 ms and then 4000 make 6000. The map lives as long
    // as the overlay, so the sum survives other videos in between.
    this.shownTimes.set(this.videoId, this.getShownTime() + nowMs() - this.startTime);
  }
}
