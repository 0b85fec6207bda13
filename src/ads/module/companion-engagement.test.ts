/*
 * Plays a companion's events through a tracker and records which URL goes out as a ping. The
 * impression comes while the ad player still has its reporter, so the tracker can prepare the
 * ping; then the reporter is taken away. The first click comes before `breakEnded` is set and must
 * send nothing, while the second must send what was prepared at the impression.
 */
import { expect, test, vi } from 'vitest';
import { EventDispatcher } from '../../base/events/event-dispatcher';
import { PlayerModuleApi } from '../../player/api/module-api';
import { FakeApplication } from '../../player/app/fake-application';
import { VideoData } from '../../videodata/video-data';
import { AdCompanionEvent } from '../toolkit/model/companions';
import { VastAd } from '../toolkit/model/vast-ad';
import { AdModule } from './ad-module';
import { CompanionEngageTracker } from './companion-engagement';

test('a click on a companion counts for the ad’s video once the ad is over, though the player has forgotten it', () => {
  // The ping goes out as an image request, so replacing the setter of `src` both records the URL
  // and keeps the test off the network.
  const sent = vi.spyOn(HTMLImageElement.prototype, 'src', 'set').mockImplementation(() => {});
  const application = new FakeApplication({});
  const adPlayer = application.players.getOrCreatePlayer(2);
  adPlayer.videoData = new VideoData({ video_id: 'ad' });
  const ping = { url: '//stats/engage', buildPingParams: () => ({ len: '8' }), buildPingAuthOptions: () => null };
  const statsReporter = {
    // The tracker sets `engageType` on this object, and reads its parameters once, at the
    // impression.
    createPlaybackPing: () => ping,
    context: { getStatsClockTime: () => 7 },
    finishReporting() {},
  };
  Object.assign(adPlayer, { statsReporter });
  const module = new AdModule(application, new PlayerModuleApi(application, 1));
  const source = new EventDispatcher();
  const tracker = new CompanionEngageTracker(module, source);
  const ad = Object.assign(new VastAd(), { serviceVideoId: 'ad' });
  source.dispatchEvent(new AdCompanionEvent('companionImpression', ad));
  Object.assign(adPlayer, { statsReporter: null });
  source.dispatchEvent(new AdCompanionEvent('companionClick', ad));
  expect(sent).not.toHaveBeenCalled();
  tracker.breakEnded = true;
  source.dispatchEvent(new AdCompanionEvent('companionClick', ad));
  expect(sent.mock.calls).toEqual([['//stats/engage?len=8&cmt=8&lact=0&rt=7']]);
  tracker.dispose();
  module.dispose();
  application.dispose();
  vi.restoreAllMocks();
});
