import { Event, EventDispatcher } from '../../../../base/events/event-dispatcher';
import { type EventSource, ListenerGroup } from '../../../../base/events/listener-group';
import type { AdEvent } from '../../core/ad-event';
import { viewabilityImpressionNames } from '../../core/ad-events';
import { adsSdkSettings } from '../../core/settings';
import { type AdUi, adInfoEvents, adUiClickEvents } from '../../display/ad-ui';
import type { AdVideoPlayer } from '../../display/ad-video-player';
import type { VastAd } from '../../model/vast-ad';
import type { ActivityEventData } from '../../tracking/activity-events';
import { getActivityEvents } from '../activity-link';
import type { AdEventTracker } from '../ad-event-tracker';

const quartiles: readonly (readonly [event: string, fraction: number])[] = [
  ['firstquartile', 0.25],
  ['midpoint', 0.5],
  ['thirdquartile', 0.75],
];

/** Codes of the viewer's clicks in the service's statistics. */
const engageCodes: Readonly<Record<string, number>> = {
  click: 3,
  videoLearnMoreClicked: 3,
  videoShareClicked: 8,
  videoTitleClicked: 14,
  videoAuthorClicked: 15,
  videoAuthorIconClicked: 15,
};

/** Events of the ad UI that are passed on unchanged. */
const passedEvents = ['videoIconClicked', 'urlNavigationRequested', 'zv-show-toast'];
/** Events of the ad UI that are reported only once per ad. */
const singleUiEvents = [
  'feedbackShown',
  'feedbackLike',
  'feedbackDislike',
  'videoShareShown',
  'skipshown',
  'skip',
  'PUBLISHER_INVOKED_SKIP',
];

export interface MonitoredParts {
  readonly player: AdVideoPlayer;
  readonly adUi?: AdUi;
  /** The button that explains why the ad is shown. Only set if there is no `adUi`. */
  readonly adInfoButton?: EventDispatcher;
  readonly clickElement: HTMLElement | null;
}

/**
 * Collects the events of an ad: from the player, from the ad's UI, and on how much of the ad was seen. Reports them to
 * the ad's servers, then to listeners.
 */
export class VideoAdEventMonitor extends EventDispatcher {
  /** A view of the ad counts as "engaged" after this many seconds; -1 for ads that can't be skipped. */
  engagedViewSeconds = -1;
  private readonly sources = this.registerDisposable(new ListenerGroup(this));
  private parts: MonitoredParts | undefined;
  private queryId = '';
  private readonly emitted = new Set<string>();
  private started = false;
  private wasPaused = false;
  private wasSilent = false;

  constructor(private readonly tracker: AdEventTracker) {
    super();
  }

  startAdMonitoring(ad: VastAd, parts: MonitoredParts): void {
    this.stopAdMonitoring();
    const { adInfoButton, adUi, player } = parts;
    const { sources } = this;
    this.parts = parts;
    this.queryId = ad.instanceId;
    sources.listen(getActivityEvents(), [...viewabilityImpressionNames, 'externalActivityEvent'], this.onActivityEvent);
    sources.listenOnce(player, 'start', this.onStart);
    this.relay(player, ['skip', 'skipShown'], this.emitOnce);
    this.relay(player, ['error', 'mediaLoadTimeout'], this.emitVideoAdEvent);
    if (adUi) {
      sources.listen(adUi, passedEvents, (event: Event) => this.dispatchEvent(event));
      this.relay(adUi, singleUiEvents, this.emitOnce);
      this.relay(adUi, ['MUTE_AD', ...adUiClickEvents], this.emitVideoAdEvent);
    }
    const adInfo = adUi ?? adInfoButton;
    if (adInfo) this.relay(adInfo, adInfoEvents, this.emitVideoAdEvent);
    player.startTracking();
  }

  stopAdMonitoring(): void {
    this.sources.removeAll();
    this.parts?.player.stopTracking();
    this.parts = undefined;
    this.emitted.clear();
    this.started = this.wasPaused = this.wasSilent = false;
  }

  private relay(source: EventSource, types: readonly string[], emit: (type: string) => void): void {
    this.sources.listen(source, types, ({ type }: Event) => emit.call(this, eventAliases[type] ?? type));
  }

  /** Called when the ad has started. All other events of the player are only handled from now on. */
  private onStart(): void {
    if (!this.parts) return;
    const { adUi, clickElement, player } = this.parts;
    const { sources } = this;
    this.started = true;
    sources.listen(player, 'timeUpdate', this.onTimeUpdate);
    sources.listen(player, 'volumeChange', this.onVolumeChange);
    sources.listen(player, 'pause', this.onPause);
    sources.listen(player, 'play', this.onPlay);
    sources.listen(player, 'end', this.reportAdComplete);
    this.relay(player, ['beginFullscreen', 'endFullscreen'], this.emitVideoAdEvent);
    const clickSources = [clickElement, adUi].filter((source) => source != null);
    for (const source of clickSources.length > 0 ? clickSources : [player]) {
      this.relay(source, ['click'], this.emitVideoAdEvent);
    }
    for (const type of ['impression', 'creativeview', 'start']) this.emitOnce(type);
    if (this.parts) this.onVolumeChange();
  }

  private emitOnce(type: string): void {
    if (this.emitted.has(type)) return;
    this.emitted.add(type);
    this.emitVideoAdEvent(type);
  }

  /** Reports an event to the ad's servers and to listeners. Does nothing after a listener has stopped the monitor. */
  private emitVideoAdEvent(type: string): void {
    if (!this.parts) return;
    const { adUi, player } = this.parts;
    // With a "Learn more" button, a click elsewhere only pauses the ad, and isn't reported.
    const hasLearnMore = adUi?.config.showLearnMore;
    if (!hasLearnMore || type !== 'click') {
      if (hasLearnMore && type === 'videoLearnMoreClicked') this.tracker.trackEvent('click');
      if (type in engageCodes) player.sendEngageEvent(engageCodes[type]);
      this.tracker.trackEvent(type);
    }
    this.dispatchEvent(new Event(type));
  }

  private onTimeUpdate(): void {
    const { player } = this.parts!;
    const duration = player.getDuration();
    if (duration >= 0) {
      for (const [type, fraction] of quartiles) if (player.hasPlayedTo(fraction * duration)) this.emitOnce(type);
      this.tracker.trackProgress(player.getCurrentTime(), duration);
    }
    this.checkEngagedView(player);
  }

  private checkEngagedView(player: AdVideoPlayer): void {
    const { engagedViewSeconds } = this;
    if (engagedViewSeconds >= 0 && (player.hasPlayedTo(engagedViewSeconds) || player.isEnded())) {
      this.emitOnce('engagedview');
    }
  }

  private onVolumeChange(): void {
    const { player } = this.parts!;
    const isSilent = player.isMuted() || player.getVolume() === 0;
    if (isSilent === this.wasSilent) return;
    this.wasSilent = isSilent;
    this.emitVideoAdEvent(isSilent ? 'mute' : 'unmute');
  }

  private onPause(): void {
    const { player } = this.parts!;
    if (player.isEnded()) {
      this.reportAdComplete();
    } else if (player.isPaused() && !player.isSeeking()) {
      this.wasPaused = true;
      this.emitVideoAdEvent('pause');
    }
  }

  private onPlay(): void {
    if (!this.wasPaused) return;
    this.wasPaused = false;
    this.emitVideoAdEvent('resume');
  }

  private reportAdComplete(): void {
    const { player } = this.parts!;
    this.checkEngagedView(player);
    if (adsSdkSettings.servicePlayerMode) this.tracker.trackProgress(Number.POSITIVE_INFINITY, player.getDuration());
    this.emitOnce('complete');
  }

  /** Called with reports on how much of an ad was seen. Ignores reports about other ads than the current one. */
  private onActivityEvent({ type, data }: AdEvent): void {
    const { eventName, queryId, viewabilityString } = data as ActivityEventData;
    const name = viewabilityImpressionNames.find((other) => other === (eventName ?? type));
    if (!name || queryId !== this.queryId) return;
    this.tracker.viewabilityByEvent.set(name, viewabilityString);
    if (this.started || type === 'measurable_impression') this.emitOnce(name);
  }

  protected override releaseResources(): void {
    this.stopAdMonitoring();
    super.releaseResources();
  }
}

/** Translates the player's events into those of ad servers. */
const eventAliases: Readonly<Record<string, string>> = {
  skipShown: 'skipshown',
  PUBLISHER_INVOKED_SKIP: 'skip',
  beginFullscreen: 'fullscreen',
  endFullscreen: 'exitfullscreen',
};
