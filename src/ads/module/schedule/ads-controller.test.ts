import { afterEach, expect, test, vi } from 'vitest';
import { setPageGlobal } from '../../../base/page/page-globals';
import { PlayerModuleApi } from '../../../player/api/module-api';
import { FakeApplication } from '../../../player/app/fake-application';
import { VideoData } from '../../../videodata/video-data';
import { AdModule } from '../ad-module';

const shelf = `<vmap:VMAP xmlns:vmap="http://www.iab.net/videosuite/vmap" version="1.0">
  <vmap:AdBreak timeOffset="start" breakType="nonlinear"><vmap:AdSource><vmap:VASTAdData><VAST version="3.0">
    <Ad id="shelf"><InLine><AdSystem>SHOPPING</AdSystem><AdTitle>Shelf</AdTitle><Impression>http://ads.test/</Impression>
      <Creatives><Creative><NonLinearAds><NonLinear width="300" height="60">
        <StaticResource creativeType="image/jpeg">http://ads.test/a.jpg</StaticResource>
      </NonLinear></NonLinearAds></Creative></Creatives>
    </InLine></Ad>
  </VAST></vmap:VASTAdData></vmap:AdSource></vmap:AdBreak>
</vmap:VMAP>`;

afterEach(() => {
  vi.restoreAllMocks();
});

test('beside a shelf of products, the page fills its slot', async () => {
  vi.spyOn(HTMLImageElement.prototype, 'src', 'set').mockImplementation(() => {});
  const showCompanion = vi.fn();
  setPageGlobal('norbix_show_companion_ad', showCompanion);
  setPageGlobal('zv.www.watch.ads.getGlobals', () => ['slot']);
  const application = new FakeApplication({});
  application.players.mainPlayer.videoData = new VideoData({ vmap: shelf, length_seconds: '100', video_id: 'zvShelf' });
  const module = new AdModule(application, new PlayerModuleApi(application, 1));
  module.create();
  await vi.waitFor(() => expect(showCompanion).toHaveBeenCalledOnce());
  module.dispose();
  application.dispose();
});
