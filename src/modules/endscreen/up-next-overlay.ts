/*
 * Shows a panel for the next video, with a ring that fills during a countdown. The timer object
 * doubles as the state: it exists from start to stop and is started again after a refresh.
 * Progress is computed from the clock and not from the number of ticks, so late timers don't add
 * up. While a remote player presents, events bring the suggestion and the countdown, and the
 * overlay leaves the change of video to that player. Visibility is recomputed on
 * `autonavvisibility`, so the countdown has to change before that event is raised.
 */
import { addElementClass, removeElementClass, setElementClass } from '../../base/dom/element-classes';
import { publishGlobalTopic } from '../../base/events/global-topics';
import { translateMessage } from '../../base/page/message-table';
import { nowMs } from '../../base/page/page-clock';
import { OneShotTimer } from '../../base/timing/timers';
import type { Size } from '../../base/values/geometry';
import { PlayerTypes } from '../../base/values/player-numbers';
import { handleVideoLinkClick } from '../../controls/link-clicks';
import { PlayerElement } from '../../controls/player-element';
import type { PlayerModuleApi } from '../../player/api/module-api';
import {
  cancelAutoplay,
  getModuleManager,
  getPlayerChrome,
  getPlayerConfig,
  isEndscreenAutoplayActive,
} from '../../player/modules/player-facade';
import { UiElement, type UiTemplate } from '../../ui/ui-component';
import { notifyOfNextVideo } from './next-video-notification';
import { getCurrentVideo, type Suggestion, updateSuggestionView } from './suggestion-view';

const PAUSED_CLASS = 'zvp-upnext-autoplay-paused';
const DEFAULT_COUNTDOWN_MS = 10_000;
const REFRESH_MS = 25;
/**
 * In players lower than this, texts and buttons don't fit one below the other. The second height is for players with
 * the browser's own controls, whose bar is higher.
 */
const MINIMUM_HEIGHT_OF_COLUMN = 180;
const MINIMUM_HEIGHT_WITHOUT_CONTROLS = 280;
/** Length of the line that draws the countdown as a ring. */
const RING_LENGTH = 211;

/**
 * The video wall preloads the image under this same name. With different names, the preloaded
 * image wouldn't be the one that the overlay shows.
 */
export const UP_NEXT_THUMBNAIL = 'hqdefault.jpg';

function makeTemplate(): UiTemplate {
  // With `dir="auto"`, the direction of a title or author follows its own characters and not the
  // language of the page.
  const makeText = (name: string, text: string) => ({ tag: 'span', class: name, attributes: { dir: 'auto' }, text });
  return {
    tag: 'div',
    class: 'zvp-upnext',
    attributes: { 'aria-label': '{{aria_label}}' },
    children: [
      { tag: 'div', class: 'zvp-cued-thumbnail-overlay-image', attributes: { style: '{{background}}' } },
      {
        tag: 'span',
        class: 'zvp-upnext-top',
        children: [
          { tag: 'span', class: 'zvp-upnext-header', text: translateMessage('Up Next') },
          makeText('zvp-upnext-title', '{{title}}'),
          makeText('zvp-upnext-author', '{{author}}'),
        ],
      },
      {
        tag: 'a',
        class: 'zvp-upnext-autoplay-icon',
        attributes: { role: 'button', href: '{{url}}', 'aria-label': translateMessage('Play next video') },
        children: [makeRing()],
      },
      {
        tag: 'span',
        class: 'zvp-upnext-bottom',
        children: [
          { tag: 'span', class: 'zvp-upnext-cancel' },
          { tag: 'span', class: 'zvp-upnext-paused', text: translateMessage('Autoplay is paused') },
        ],
      },
    ],
  };
}

/**
 * The ring's circumference is 2π * 33.5, about 210.5, so one dash of `RING_LENGTH` covers it.
 * Rotating by -90 degrees moves the centre from (-36, 36) to (36, 36) and the start of the line
 * from the right side to the top.
 */
function makeRing(): UiTemplate {
  // Keys after the spread win: the disc gets a fill opacity of 0.3, while the ring keeps 0 and
  // shows just its stroke.
  const circle = { cy: 36, 'fill-opacity': 0 };
  return {
    tag: 'svg',
    attributes: { viewBox: '0 0 72 72', width: '100%', height: '100%' },
    children: [
      {
        tag: 'circle',
        class: 'zvp-svg-autoplay-circle',
        attributes: { ...circle, cx: 36, r: 31.5, fill: '#fff', 'fill-opacity': 0.3 },
      },
      {
        tag: 'circle',
        class: 'zvp-svg-autoplay-ring',
        attributes: {
          ...circle,
          cx: -36,
          r: 33.5,
          stroke: '#FFFFFF',
          'stroke-width': 4,
          'stroke-dasharray': RING_LENGTH,
          'stroke-dashoffset': -RING_LENGTH,
          transform: 'rotate(-90)',
        },
      },
      {
        tag: 'path',
        class: 'zvp-svg-fill',
        attributes: { d: 'M 24,48 41,36 24,24 V 48 z M 44,24 v 24 h 4 V 24 h -4 z' },
      },
    ],
  };
}

/** Shows what plays next, and starts it at the end of a countdown. */
export class UpNextOverlay extends PlayerElement {
  private suggestion: Suggestion | null = null;
  /**
   * Is set exactly while a countdown runs. `isCountdownRunning` relies on that.
   */
  private countdownTimer: OneShotTimer | null = null;
  /**
   * Clock time in milliseconds at which the current countdown began.
   */
  private startTime = 0;

  constructor(api: PlayerModuleApi) {
    super(api, makeTemplate());
    const cancelButton = this.registerDisposable(
      new UiElement({
        tag: 'button',
        classes: ['zvp-upnext-cancel-button', 'zvp-button'],
        attributes: { tabindex: '0', 'aria-label': translateMessage('Cancel autoplay') },
        text: translateMessage('Cancel'),
      }),
    );
    cancelButton.attachTo(this.namedElements['zvp-upnext-cancel']);
    cancelButton.listen('click', () => cancelAutoplay(api, true));
    this.listenOn(this.namedElements['zvp-upnext-autoplay-icon'], 'click', (event: MouseEvent) => {
      // If the link handler returns true, the player has to start the video itself. `byItself`
      // stays false here, so a click leads to no notification.
      if (handleVideoLinkClick(event, api)) this.autoplayNextVideo();
    });
    this.playerEvents.listen('appresize', (size) => this.fit(size));
    this.playerEvents.listen('controlsready', () => this.fit());
    this.fit();
    this.playerEvents.listen('autonavvisibility', () => this.updateOverlayVisibility());
    this.followSecondScreen();
    this.updateOverlayVisibility();
  }

  /**
   * A player 200 pixels high counts as low without the player's chrome (200 < 280), but not with
   * it (200 >= 180).
   */
  private fit({ height }: Size = this.api.getPlayerSize()): void {
    const minimum = getPlayerChrome(this.api) ? MINIMUM_HEIGHT_OF_COLUMN : MINIMUM_HEIGHT_WITHOUT_CONTROLS;
    setElementClass(this.element, 'zvp-upnext-low', height < minimum);
  }

  private followSecondScreen(): void {
    const { api, playerEvents } = this;
    const { events } = api.application;
    playerEvents.listen('qrxnowautoplaying', (durationMs) => {
      // The countdown must run before the event is raised, because `updateOverlayVisibility` asks
      // `isScreenCountingDown`.
      this.startAutoplayCountdown(durationMs);
      events.raiseInternalEvent('autonavvisibility');
    });
    playerEvents.listen('qrxautoplayupnext', (video) => {
      // Compares ids, since the event can bring a new object for the video already shown.
      // `setUpNextSuggestion` recognizes only the same object.
      const shown = this.suggestion && getCurrentVideo(this.suggestion);
      if (!shown || shown.videoId !== video.videoId) this.setUpNextSuggestion(video);
    });
    playerEvents.listen('qrxautoplaycanceled', () => {
      this.stopAutoplayCountdown();
      events.raiseInternalEvent('autonavvisibility');
    });
    // If a second screen is already presenting when the overlay is created, its suggestion is
    // fetched here instead of waiting for the next event.
    const upNext = this.isOnSecondScreen() && getModuleManager(api).slots.remote?.getSuggestion();
    if (upNext) this.setUpNextSuggestion(upNext);
  }

  private isOnSecondScreen(): boolean {
    return this.api.getPresentingPlayerType() === PlayerTypes.Remote;
  }

  private updateOverlayVisibility(): void {
    this.setComponentVisible(this.isScreenCountingDown() || isEndscreenAutoplayActive(this.api));
  }

  setUpNextSuggestion(suggestion: Suggestion): void {
    // The video wall calls this on each layout, usually with the same object.
    if (suggestion === this.suggestion) return;
    this.suggestion = suggestion;
    updateSuggestionView(this, suggestion, getPlayerConfig(this.api), UP_NEXT_THUMBNAIL);
  }

  isCountdownRunning(): boolean {
    return this.countdownTimer !== null;
  }

  /** Whether the running countdown is that of a connected TV, which starts the next video itself. */
  isScreenCountingDown(): boolean {
    return this.isCountdownRunning() && this.isOnSecondScreen();
  }

  /**
   * While a countdown runs, another call changes neither its start nor its duration. After a pause
   * the timer is gone, so the countdown begins again at its full length.
   */
  startAutoplayCountdown(durationMs?: number): void {
    if (!this.countdownTimer) {
      const duration = this.getDuration(durationMs);
      publishGlobalTopic('a11y-announce', `${translateMessage('Up Next')} ${this.suggestion?.title ?? ''}`);
      this.startTime = nowMs();
      // Must be set before `updateCountdown`, which starts this timer. Without it, the ring would
      // be drawn once and never move.
      this.countdownTimer = new OneShotTimer(() => this.updateCountdown(duration), REFRESH_MS);
      this.updateCountdown(duration);
      this.api.application.events.raiseApiEvent('onAutonavCoundownStarted', duration);
    }
    removeElementClass(this.element, PAUSED_CLASS);
  }

  private getDuration(durationMs?: number): number {
    // With `||`, a duration of 0 counts as missing too, so the division in `updateCountdown`
    // doesn't get a zero from here.
    return durationMs || getPlayerConfig(this.api).experiments.getNumber('autoplay_time') || DEFAULT_COUNTDOWN_MS;
  }

  /**
   * On a second screen the timer goes on after the ring is full. The overlay thus still counts as
   * counting down until the countdown is stopped.
   */
  private updateCountdown(duration: number): void {
    // The limit makes the last value exactly 1, even if the timer fires late, and the comparison
    // below depends on that.
    const fraction = Math.min((nowMs() - this.startTime) / duration, 1);
    this.drawRing(fraction);
    // Starts the next video at the end of the countdown. A connected TV does that itself.
    if (fraction === 1 && !this.isOnSecondScreen()) this.autoplayNextVideo(true);
    else this.countdownTimer?.start();
  }

  private drawRing(fraction: number): void {
    const ring = this.namedElements['zvp-svg-autoplay-ring'];
    // The dash and the gap after it are both 211 long. At -211 the gap covers the circle, at -422
    // the dash does. A quarter of the time gives -211 * 1.25 = -263.75.
    ring.setAttribute('stroke-dashoffset', String(-RING_LENGTH * (fraction + 1)));
  }

  /**
   * Discards the progress: the timer is removed and the ring emptied, so there is no position to
   * resume from.
   */
  pauseAutoplayCountdown(): void {
    this.stopAutoplayCountdown();
    this.drawRing(0);
    addElementClass(this.element, PAUSED_CLASS);
  }

  /**
   * Can be called when nothing runs. The ring keeps its last state, unlike after a pause.
   */
  stopAutoplayCountdown(): void {
    this.countdownTimer?.dispose();
    this.countdownTimer = null;
  }

  /** Starts the next video. `byItself`: whether that happens without an action of the viewer. */
  autoplayNextVideo(byItself = false): void {
    const config = getPlayerConfig(this.api);
    if (byItself && this.suggestion && config.experiments.isEnabled('autonav_notifications')) {
      notifyOfNextVideo(this.suggestion, config);
    }
    // After a click on the icon the timer is still pending. Without this stop, it would ask for a
    // next video a second time.
    this.stopAutoplayCountdown();
    this.api.nextVideo(false, byItself);
  }

  protected override releaseResources(): void {
    // A pending timer would otherwise go on drawing on an overlay that is already disposed.
    this.stopAutoplayCountdown();
    super.releaseResources();
  }
}
