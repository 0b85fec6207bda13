/*
 * Turns signals of the player and the UI into an ad's events, handing each to the tracker before
 * its own listeners hear it. Until playback starts, only errors and UI events count; the start
 * then adds the other player listeners and reports the impression. A set of sent names and the
 * remembered pause and sound states filter out repeats.
 */
import { EventDispatcher, ListenerGroup } from '../../../base/events/event-dispatcher';
import type { AdVideoPlayer } from '../display/ad-video-player';
import type { VideoAdUi } from '../ui/video-ad-ui';
import type { AdEventTracker } from './ad-event-tracker';

const quartiles: readonly (readonly [event: string, fraction: number])[] = [
  ['firstquartile', 0.25],
  ['midpoint', 0.5],
  ['thirdquartile', 0.75],
];

/** Who has watched a skippable ad for so many seconds wanted to. */
const ENGAGED_VIEW = 30;
/** A click, as the service's statistics name it. */
const CLICK_ENGAGEMENT = 3;

/** Makes an ad's events out of what its player and its UI tell. Each is tracked, then raised. */
export class VideoAdEventMonitor extends EventDispatcher {
  private readonly playerEvents = this.registerDisposable(new ListenerGroup(this));
  /**
   * Names sent through `emitOnce`. They are never cleared, so a monitor serves one playback of one
   * ad.
   */
  private readonly emitted = new Set<string>();
  private wasPaused = false;
  /**
   * Starts as false, so an ad that begins silent reports `mute` right after `start`, and an
   * audible one reports nothing.
   */
  private wasSilent = false;

  constructor(
    private readonly tracker: AdEventTracker,
    private readonly player: AdVideoPlayer,
    private readonly isSkippable: boolean,
    adUi: VideoAdUi | undefined,
    private readonly clickElement: HTMLElement | null,
  ) {
    super();
    const { playerEvents } = this;
    playerEvents.listenOnce(player, 'start', this.onStart);
    playerEvents.listen(player, ['error', 'mediaLoadTimeout'], () => this.emit('error'));
    adUi?.subscribe('click', () => this.emit('click'));
    adUi?.subscribe('skipshown', () => this.emit('skipshown'));
    adUi?.subscribe('skip', () => this.emit('skip'));
    player.startTracking();
  }

  /** Whatever happened before concerns nobody. */
  private onStart(): void {
    const { clickElement, player, playerEvents } = this;
    playerEvents.listen(player, 'timeUpdate', this.onTimeUpdate);
    playerEvents.listen(player, 'volumeChange', this.onVolumeChange);
    playerEvents.listen(player, 'pause', this.onPause);
    playerEvents.listen(player, 'play', this.onPlay);
    playerEvents.listen(player, 'end', this.onEnd);
    playerEvents.listen(player, 'beginFullscreen', () => this.emit('fullscreen'));
    playerEvents.listen(player, 'endFullscreen', () => this.emit('exitfullscreen'));
    if (clickElement) playerEvents.listen(clickElement, 'click', () => this.emit('click'));
    for (const type of ['impression', 'creativeview', 'start']) this.emit(type);
    this.onVolumeChange();
  }

  private emit(type: string): void {
    if (type === 'click') this.player.sendEngageEvent(CLICK_ENGAGEMENT);
    this.tracker.trackAdEvent(type);
    this.dispatchEvent(type);
  }

  private emitOnce(type: string): void {
    if (this.emitted.has(type)) return;
    // Marked before emitting, so that a listener causing another time update can't repeat the
    // event.
    this.emitted.add(type);
    this.emit(type);
  }

  private onTimeUpdate(): void {
    const time = this.player.getCurrentTime();
    const duration = this.player.getDuration();
    // A jump reports each quartile it passes: a first update at 21 of 40 seconds sends
    // `firstquartile` (10) and `midpoint` (20).
    for (const [type, fraction] of quartiles) if (time >= fraction * duration) this.emitOnce(type);
    this.tracker.trackProgress(time, duration);
    if (this.isSkippable && time >= ENGAGED_VIEW) this.emitOnce('engagedview');
  }

  private onVolumeChange(): void {
    const isSilent = this.isSilent();
    // A change from 0.8 to 0.5, or muting at volume 0, isn't reported.
    if (isSilent === this.wasSilent) return;
    this.wasSilent = isSilent;
    this.emit(isSilent ? 'mute' : 'unmute');
  }

  private isSilent(): boolean {
    return this.player.isMuted() || this.player.getVolume() === 0;
  }

  private onPause(): void {
    this.wasPaused = true;
    this.emit('pause');
  }

  private onPlay(): void {
    // Without an earlier pause, `play` isn't a resumption.
    if (!this.wasPaused) return;
    this.wasPaused = false;
    this.emit('resume');
  }

  private onEnd(): void {
    // A skippable ad of 20 seconds never reaches `ENGAGED_VIEW`, so its end counts instead. After
    // a longer one, `emitOnce` drops the repeat.
    if (this.isSkippable) this.emitOnce('engagedview');
    this.tracker.trackProgress(Number.POSITIVE_INFINITY, this.player.getDuration());
    // Comes last, because `VideoAdsManager` disposes the monitor on this event.
    this.emit('complete');
  }

  protected override releaseResources(): void {
    this.player.stopTracking();
    super.releaseResources();
  }
}
