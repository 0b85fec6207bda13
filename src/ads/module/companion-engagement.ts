import { Disposable } from '../../base/events/disposable';
import type { EventDispatcher } from '../../base/events/event-dispatcher';
import { ListenerGroup } from '../../base/events/listener-group';
import { logError } from '../../base/logging/error-log';
import { setPageGlobal } from '../../base/page/page-globals';
import { PlayerTypes } from '../../base/values/player-numbers';
import type { PlayerListeners } from '../../player/modules/player-listeners';
import { sendPreparedPing } from '../../player/stats/playback-ping';
import type { AdCompanionEvent } from '../toolkit/model/companions';
import type { AdModule } from './ad-module';
import { scheduleCompanionAdInfo } from './page-companions';

/**
 * Reports clicks on a companion, an ad beside the player, as engagement with the ad's video once that video is over.
 */
export class CompanionEngageTracker extends Disposable {
  /** True once the break that showed the ad is over. */
  breakEnded = false;
  private sendEngagePing: (() => void) | undefined;

  constructor(
    private readonly module: AdModule,
    source: EventDispatcher,
  ) {
    super();
    const events = this.registerDisposable(new ListenerGroup(this));
    events.listen(source, 'companionImpression', this.onImpression);
    events.listen(source, 'companionClick', () => this.breakEnded && this.sendEngagePing?.());
  }

  private onImpression(event: AdCompanionEvent): void {
    const ad = event.getAd();
    if (!ad) {
      logError(new Error('Ad object is missing in AdEvent'));
      return;
    }
    if (ad.serviceVideoId) this.sendEngagePing = this.prepareEngagePing(ad.serviceVideoId);
    scheduleCompanionAdInfo(this.module, ad);
  }

  /**
   * Returns a function that sends the ping. It is prepared while the player has the ad's data, which are gone at the
   * click.
   */
  private prepareEngagePing(adVideoId: string): (() => void) | undefined {
    const player = this.module.application.players.getPlayerByType(PlayerTypes.Ad);
    const reporter = player?.videoData.videoId === adVideoId ? player.statsReporter : undefined;
    if (!reporter) return undefined;
    const ping = reporter.createPlaybackPing('engage');
    ping.engageType = 1;
    const params = ping.buildPingParams();
    const getStatsTime = () => reporter.context.getStatsClockTime();
    return () => sendPreparedPing(ping.url, params, ping.buildPingAuthOptions(), getStatsTime);
  }
}

/** What the page was last told to show beside the player, for page scripts that load later. */
const lastData: { companion?: object; shelf?: object } = {};

export function exportCompanionData(): void {
  setPageGlobal('zv.www.ads.eventcache.getLastCompanionData', () => lastData.companion);
  setPageGlobal('zv.www.ads.eventcache.getLastPlaShelfData', () => lastData.shelf);
}

/** Keeps `lastData` up to date while the video has ads. Only pages that draw companions themselves need it. */
export function keepCompanionData(playerEvents: PlayerListeners): void {
  const forget = () => {
    lastData.companion = undefined;
  };
  playerEvents.listen('updatevantorcompanion', (companion) => {
    lastData.companion = companion;
  });
  playerEvents.listen('onPlaShelfInfoCardsReady', (shelf) => {
    lastData.shelf = shelf;
  });
  window.addEventListener('zv-navigate-start', forget);
  playerEvents.addDisposeCallback(() => {
    window.removeEventListener('zv-navigate-start', forget);
    forget();
  });
}
