/*
 * Draws the seek slider and keeps it in step with the player. Player events and
 * `refreshProgressBar` lead to `updateFromProgressState`, which turns the reported seconds into
 * fractions of the seekable range. A new range then needs a full layout, while a mere change of
 * position needs just a redraw. One geometry object is shared with the clip, the markers and the
 * gestures, so that they convert between pixels and time in the same way. Pointer input comes back
 * through `showPlayed` and `setHovered`.
 */
import { setElementClass } from '../../base/dom/element-classes';
import { formatTime, getMessage, translateMessage } from '../../base/page/message-table';
import { SeekRange } from '../../base/values/seek-range';
import type { CueRange } from '../../player/cues/cue-range';
import { getPlayerConfig, getPresentingPlayerState } from '../../player/modules/player-facade';
import { PlayerListeners } from '../../player/modules/player-listeners';
import { type PlayerStateChange, StateFlag } from '../../player/state/player-state';
import { PublishingUiElement, type UiTemplate } from '../../ui/ui-component';
import type { VideoData } from '../../videodata/video-data';
import type { ControlsHost } from '../controls-host';
import { ClipRange, makeClipHandles } from './clip-range';
import { Markers } from './markers';
import { drawMinuteTicks, removeTicks } from './minute-ticks';
import { ProgressBarGeometry } from './progress-bar-geometry';
import { SeekGestures } from './seek-gestures';

/** If the viewer has pulled the bar up by more than this share of the maximum, it shows a line for each minute. */
const MINUTES_SHARE = 0.2;

const div = (name: string, children?: UiTemplate[]): UiTemplate => ({ tag: 'div', class: name, children });
const coloured = (name: string, children?: UiTemplate[]): UiTemplate => ({
  tag: 'div',
  classes: [name, 'zvp-swatch-background-color'],
  children,
});

/**
 * The names in double braces are filled by `update`: the aria values in `describePosition`, the
 * two bound times in `layoutProgressBar`. The slider starts disabled and out of the Tab order
 * until `SeekGestures` finds that seeking is allowed.
 */
const makeTemplate = (): UiTemplate => ({
  tag: 'div',
  class: 'zvp-progress-bar-container',
  attributes: { 'aria-disabled': 'true' },
  children: [
    {
      tag: 'div',
      class: 'zvp-progress-bar',
      attributes: {
        tabindex: '-1',
        role: 'slider',
        'aria-label': getMessage('ZVP_SEEK_SLIDER'),
        'aria-valuemin': '{{ariamin}}',
        'aria-valuemax': '{{ariamax}}',
        'aria-valuenow': '{{arianow}}',
        'aria-valuetext': '{{arianowtext}}',
      },
      children: [
        div('zvp-progress-bar-padding'),
        div('zvp-progress-list', [
          coloured('zvp-play-progress'),
          div('zvp-load-progress'),
          div('zvp-hover-progress'),
          div('zvp-clip-start-exclude'),
          div('zvp-clip-end-exclude'),
          div('zvp-ad-progress-list'),
          div('zvp-marker-crenellation-list'),
          div('zvp-marker-progress-list'),
        ]),
        div('zvp-marker-icons'),
        div('zvp-scrubber-container', [coloured('zvp-scrubber-button', [div('zvp-scrubber-pull-indicator')])]),
      ],
    },
    { tag: 'div', class: 'zvp-bound-time-left', text: '{{boundTimeLeft}}' },
    { tag: 'div', class: 'zvp-bound-time-right', text: '{{boundTimeRight}}' },
    ...makeClipHandles(),
  ],
});

/** Shows how far playback has come. After changing `geometry`, call `layoutProgressBar`. */
export class ProgressBar extends PublishingUiElement<{ 'height-change': [lift: number] }> {
  // The control bar sets `leftOffset`, `width` and `bigMode`, then calls `layoutProgressBar`.
  /** Distance from the player's left edge in pixels. */
  leftOffset = 0;

  /**
   * Changed in place by this class, the gestures and the zoom. It must be declared above `clip`,
   * whose initializer passes it on.
   */
  readonly geometry = new ProgressBarGeometry();
  /**
   * A share of the seekable range, not seconds. `PullZoom` reads it as the place to which the play
   * head glides after a drag.
   */
  playedFraction = 0;
  isHovered = false;
  private loadedFraction = 0;
  private isLive = false;
  private isFastLoad = false;
  /**
   * The whole seconds last given to screen readers, joined by commas, such as "0,600,42".
   */
  private describedPosition = '';

  private readonly playProgress = this.namedElements['zvp-play-progress'];
  private readonly loadProgress = this.namedElements['zvp-load-progress'];
  private readonly hoverProgress = this.namedElements['zvp-hover-progress'];
  private readonly knob = this.namedElements['zvp-scrubber-container'];

  private readonly playerEvents = this.registerDisposable(new PlayerListeners(this.host.api));
  /**
   * The callback redraws because the clip's fractions limit the played and loaded parts.
   */
  private readonly clip = this.registerDisposable(
    new ClipRange(this, this.geometry, this.host.tooltip, () => this.redrawProgress()),
  );
  private readonly markers = this.createMarkers();

  /** Width of the visible bar in pixels; 0 before the first layout of the control bar. */
  get width(): number {
    return this.geometry.visibleWidth;
  }

  set width(width: number) {
    this.geometry.visibleWidth = width;
  }

  set bigMode(bigMode: boolean) {
    this.geometry.bigMode = bigMode;
  }

  /**
   * Read this anew at each use: the range object is replaced when the seekable limits change.
   */
  get range(): SeekRange {
    return this.geometry.range;
  }

  constructor(private readonly host: ControlsHost) {
    super(makeTemplate());
    const { application } = host.api;
    // Cue ranges that exist already are added by hand, as the listeners hear of later changes
    // only. They get their places at the first layout.
    this.markers.add(application.players.presentingPlayer?.cueRanges.getCueRanges() ?? []);
    this.watchPlayer();
    // Counts the current video as new, so that its clip is taken over.
    this.applyVideoData(application.players.getVideoData(), true);
    this.registerDisposable(new SeekGestures(this, host));
  }

  private createMarkers(): Markers {
    const { experiments } = getPlayerConfig(this.host.api);
    // Read once, so a later change of the experiment doesn't affect this bar.
    const hidesAds = experiments.isEnabled('disable_ad_markers_on_content_progress_bar');
    return new Markers({
      chapters: this.namedElements['zvp-marker-progress-list'],
      ads: hidesAds ? null : this.namedElements['zvp-ad-progress-list'],
      icons: this.namedElements['zvp-marker-icons'],
    });
  }

  private watchPlayer(): void {
    const { api } = this.host;
    const { playerEvents, markers } = this;
    playerEvents.listen('presentingplayerstatechange', (change) => this.onStateChange(change));
    // For other reasons than "newdata" the clip stays as it is.
    playerEvents.listen('videodatachange', (reason, data) => this.applyVideoData(data, reason === 'newdata'));
    playerEvents.listen('videoplayerreset', () => this.applyVideoData(api.getVideoData(), true));
    playerEvents.listen('onPlaybackQualityChange', () => {
      // In fast load without playback neither branch runs, and the present setting stays.
      if (!api.isFastLoad()) this.setFastLoad(false);
      else if (getPresentingPlayerState(api).isPlaying()) this.setFastLoad(true);
    });
    const add = (ranges: readonly CueRange[]) => {
      markers.add(ranges);
      markers.layout(this.geometry);
    };
    playerEvents.listen('cuerangesadded', add);
    playerEvents.listen('cuerangemarkersupdated', add);
    playerEvents.listen('cuerangesremoved', (ranges) => {
      markers.remove(ranges);
      markers.layout(this.geometry);
    });
  }

  /**
   * Turns the fast-load look on when the video leaves the unstarted state and plays, and off when
   * it becomes unstarted again or fast load has ended. Other changes during fast load, such as a
   * pause, leave it alone.
   */
  private onStateChange(change: PlayerStateChange): void {
    const startChange = change.getStateFlagChange(StateFlag.Unstarted);
    if (startChange > 0 || !this.host.api.isFastLoad()) this.setFastLoad(false);
    else if (startChange < 0 && change.state.isEffectivelyPlaying()) this.setFastLoad(true);
  }

  private setFastLoad(isFastLoad: boolean): void {
    this.isFastLoad = isFastLoad;
    setElementClass(this.loadProgress, 'zvp-fast-load', isFastLoad);
  }

  /**
   * Data with neither a video id nor media counts as no video: the bar is then not live, and a new
   * one clears the clip. `isLive` is set before the update because `formatPosition` depends on it
   * during a layout.
   */
  private applyVideoData(videoData: VideoData | null, isNew: boolean): void {
    const video = videoData?.hasVideoIdOrMedia() ? videoData : null;
    this.isLive = !!video?.isLiveDvr;
    if (isNew) {
      if (video) this.clip.setClip(video.clipStart, video.clipEnd);
      else this.clip.clear();
    }
    this.updateFromProgressState();
  }

  refreshProgressBar(): void {
    this.updateFromProgressState();
    this.clip.clearOutside(this.host.api.getCurrentTime());
  }

  /**
   * Does nothing while the bar has no width, so the range and the fractions keep their old values
   * until a later call.
   */
  private updateFromProgressState(): void {
    if (!this.width) return;
    const { current, loaded, seekableStart, seekableEnd } = this.host.api.getProgressState();
    const hasNewRange = seekableStart !== this.range.start || seekableEnd !== this.range.end;
    // Must come before the fractions, which are measured against the new range.
    if (hasNewRange) this.geometry.range = new SeekRange(seekableStart, seekableEnd);
    this.playedFraction = this.range.getFractionInRange(current, 0);
    this.loadedFraction = this.range.getFractionInRange(loaded, 0);
    // A new range shifts markers, ticks and clip too. The layout ends with a redraw itself, so
    // both branches redraw once.
    if (hasNewRange) this.layoutProgressBar();
    else this.redrawProgress();
  }

  /** Redraws everything after a change of the size, the range or the zoom. */
  layoutProgressBar(): void {
    const { geometry } = this;
    const { pullHeight } = geometry;
    const ticks = this.namedElements['zvp-marker-crenellation-list'];
    if (geometry.pulledShare > MINUTES_SHARE) drawMinuteTicks(ticks, geometry);
    else removeTicks(ticks);
    if (pullHeight) {
      // The texts at the two ends show which part of the video a zoomed bar covers. They aren't
      // updated at normal height.
      const formatAt = (x: number) => this.formatPosition(geometry.getTimeAt(x));
      this.update({ boundTimeLeft: formatAt(0), boundTimeRight: formatAt(this.width) });
    }
    this.element.style.setProperty('--zvp-pull', `${pullHeight}px`);
    this.publish('height-change', geometry.lift);
    this.markers.layout(geometry);
    this.clip.layout();
    this.redrawProgress();
  }

  /**
   * Returns a time as a text for the viewer. In a live stream, the text says how far the time is behind the newest
   * moment.
   */
  formatPosition(seconds: number): string {
    // In a live stream whose range ends at 3600, second 3540 is formatted as -60, and the newest
    // moment as 0.
    return formatTime(this.isLive ? seconds - this.range.end : seconds);
  }

  /** Moves the play head to this fraction of the bar. The next report of the player moves it again. */
  showPlayed(fraction: number): void {
    this.playedFraction = fraction;
    this.redrawProgress();
  }

  setHovered(isHovered: boolean): void {
    const { api } = this.host;
    // Before the video has started, the player's root doesn't get the class, but `isHovered` is
    // still set and the hover part drawn.
    const isMarked = isHovered && !getPresentingPlayerState(api).hasStateFlag(StateFlag.Unstarted);
    setElementClass(api.getRootNode(), 'zvp-progress-bar-hover', isMarked);
    this.isHovered = isHovered;
    if (isHovered) this.drawHover();
  }

  private redrawProgress(): void {
    const { geometry, playedFraction } = this;
    const [start, end] = this.clip.getFractions();
    // Keeps a fraction within the clip. With a clip from 0.2 to 0.6, a position of 0.1 becomes
    // 0.2, which leaves the played part empty, and 0.9 becomes 0.6.
    const limit = (fraction: number) => Math.max(start, Math.min(end, fraction));
    // The knob isn't limited to the clip, so it can stand outside while the played part stops at
    // the clip's edge.
    this.knob.style.transform = `translateX(${geometry.getPosition(playedFraction)}px)`;
    geometry.drawRange(this.playProgress, start, limit(playedFraction));
    // In fast load this part reaches the end of the bar, whatever the player reports and wherever
    // the clip ends.
    geometry.drawRange(this.loadProgress, start, this.isFastLoad ? 1 : limit(this.loadedFraction));
    // The hover part begins at the play head, so it has to follow when the play head moves.
    if (this.isHovered) this.drawHover();
    this.describePosition();
  }

  /**
   * Highlights the part from the play head to the pointer. Nothing is highlighted if the pointer is behind the play
   * head.
   */
  private drawHover(): void {
    const { geometry, hoverProgress, playedFraction } = this;
    const { pointerFraction } = geometry;
    geometry.drawRange(hoverProgress, playedFraction, pointerFraction);
    setElementClass(hoverProgress, 'zvp-hover-progress-light', pointerFraction > playedFraction);
  }

  /** Updates the values for screen readers, but only when a full second has passed. */
  private describePosition(): void {
    const { range } = this;
    const time = range.getValueAtFraction(this.playedFraction);
    const values = { ariamin: Math.floor(range.start), ariamax: Math.floor(range.end), arianow: Math.floor(time) };
    // From 42.2 to 42.9 seconds the key stays the same, and the elements aren't touched. A shift
    // of the range changes the key as well.
    const key = Object.values(values).join();
    if (key === this.describedPosition) return;
    this.describedPosition = key;
    const arianowtext = translateMessage('ZVP_PROGRESS_LABEL_2', {
      PLAY_PROGRESS: formatTime(time),
      DURATION: formatTime(range.end),
    });
    this.update({ ...values, arianowtext });
  }
}
