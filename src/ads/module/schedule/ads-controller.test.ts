/*
 * Runs a real ad module in a fake application, with ad schedules given as VMAP text in the video
 * data. The tests cover the page's companion beside a shelf, a postroll fetched before its time,
 * and the notice when a module is destroyed early. Each test opens its video with openVideo, which
 * fills the shared variables that the cleanup disposes of.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setPageGlobal } from '../../../base/page/page-globals';
import { PlayerModuleApi } from '../../../player/api/module-api';
import { FakeApplication } from '../../../player/app/fake-application';
import { PlayerRegistry } from '../../../player/app/player-registry';
import { CueRange } from '../../../player/cues/cue-range';
import { VideoData } from '../../../videodata/video-data';
import { AdModule } from '../ad-module';

/**
 * A nonlinear break at the start, with the ad inside the schedule itself, so no further ad request
 * is needed.
 */
const shelf = `<vmap:VMAP xmlns:vmap="http://www.iab.net/videosuite/vmap" version="1.0">
  <vmap:AdBreak timeOffset="start" breakType="nonlinear"><vmap:AdSource><vmap:VASTAdData><VAST version="3.0">
    <Ad id="shelf"><InLine><AdSystem>SHOPPING</AdSystem><AdTitle>Shelf</AdTitle><Impression>http://ads.test/</Impression>
      <Creatives><Creative><NonLinearAds><NonLinear width="300" height="60">
        <StaticResource creativeType="image/jpeg">http://ads.test/a.jpg</StaticResource>
      </NonLinear></NonLinearAds></Creative></Creatives>
    </InLine></Ad>
  </VAST></vmap:VASTAdData></vmap:AdSource></vmap:AdBreak>
</vmap:VMAP>`;

/**
 * A linear break at the end, whose media file is a VPAID script rather than a video.
 */
const survey = `<vmap:VMAP xmlns:vmap="http://www.iab.net/videosuite/vmap" version="1.0">
  <vmap:AdBreak timeOffset="end" breakType="linear"><vmap:AdSource><vmap:VASTAdData><VAST version="3.0">
    <Ad id="survey"><InLine><AdSystem>402</AdSystem><AdTitle>Survey</AdTitle>
      <Creatives><Creative><Linear><Duration>00:00:30</Duration><MediaFiles>
        <MediaFile type="application/javascript" apiFramework="VPAID">http://ads.test/survey.html</MediaFile>
      </MediaFiles></Linear></Creative></Creatives>
    </InLine></Ad>
  </VAST></vmap:VASTAdData></vmap:AdSource></vmap:AdBreak>
</vmap:VMAP>`;

beforeEach(() => {
  // With these setters stubbed, images and frames load nothing, so the test addresses are not
  // contacted.
  vi.spyOn(HTMLImageElement.prototype, 'src', 'set').mockImplementation(() => {});
  vi.spyOn(HTMLIFrameElement.prototype, 'src', 'set').mockImplementation(() => {});
});
afterEach(() => {
  // The module goes first because it was built on the application.
  module.dispose();
  application.dispose();
  vi.restoreAllMocks();
});

let application: FakeApplication;
let module: AdModule;

function openVideo(vmap: string, fflags = ''): void {
  application = new FakeApplication({ fflags });
  // The video data must be in place before the module is created, because the schedule is read
  // from it.
  application.players.mainPlayer.videoData = new VideoData({ vmap, length_seconds: '100', video_id: 'video' });
  module = new AdModule(application, new PlayerModuleApi(application, 1));
  module.create();
}

test('beside a shelf of products, the page fills its slot', async () => {
  const showCompanion = vi.fn();
  // Both globals are needed: the page function is called only if it exists and getGlobals returns
  // a list that is not empty.
  setPageGlobal('norbix_show_companion_ad', showCompanion);
  setPageGlobal('zv.www.watch.ads.getGlobals', () => ['slot']);
  openVideo(shelf);
  await vi.waitFor(() => expect(showCompanion).toHaveBeenCalledOnce());
});

test('a survey that was fetched ahead for the end of the video shows once, and may make room for it', async () => {
  // At 99 of 100 seconds, one second is left, which is within the prefetch time of 4 seconds set
  // below.
  vi.spyOn(PlayerRegistry.prototype, 'getCurrentTime').mockReturnValue(99);
  vi.spyOn(PlayerRegistry.prototype, 'getDuration').mockReturnValue(100);
  openVideo(survey, 'enable_prefetch_for_postrolls=true&sdk_ad_prefetch_time_seconds=4');
  // The break at the end has the key -1. The test goes on once its ad has been loaded ahead.
  await vi.waitFor(() => expect(module.controller!.adsManager!.getAdBreakAt(-1)!.getFirstAd()).toBeDefined());
  // The cue range carries the id of the same break, so entering it starts the ad that is already
  // there.
  module.controller!.onCueRangeEnter(new CueRange(0, 1, { id: '-1' }));
  module.controller!.adsManager!.dispatchAdEvent('start');
  expect(application.takeRaised('onAdStart')).toHaveLength(1);
  // The ad now reports that it is not linear, so the video can resume beside it.
  module.controller!.adsManager!.getFirstAd()!.reportedLinearity = false;
  module.controller!.adsManager!.dispatchAdEvent('contentResumeRequested');
  // The spy is set after the event and still sees the call, because playback starts later and not
  // during the dispatch.
  const start = vi.spyOn(application.commands, 'startPlayback');
  await vi.waitFor(() => expect(start).toHaveBeenCalledOnce());
});

test('an ad that was announced is taken back with its video', () => {
  openVideo(survey);
  // The module is destroyed without waiting for the ad to start, so the announcement has to be
  // withdrawn.
  module.destroy();
  expect(application.takeRaised('discardadnotify')).toHaveLength(1);
});
