/*
 * Plays an ad through the real `VideoAdsManager` with a fake player, and checks what the lookup of
 * video and channel leaves on the ad, and what a website card takes from the channel. Requests
 * never reach the API: `open` is replaced so that they load a blob made from `answers`, and
 * `asked` keeps the kinds of request in order. A test that needs other answers must change them
 * before it calls `startServiceVideo()`, which also sets the shared `manager` that is destroyed
 * after the test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { AdsRenderingSettings, adsSdkSettings } from '../../core/settings';
import { AdDisplayContainer } from '../../display/ad-display-container';
import { AdCard } from '../../model/ad-cards';
import { CardTypeCode } from '../../model/card-schema';
import { LinearCreative } from '../../model/creatives';
import { VastAd } from '../../model/vast-ad';
import { FakeAdPlayer } from './fake-ad-player';
import { buildWebsiteCardInfoCardsXml } from './info-cards-xml';
import { VideoAdsManager } from './video-ads-manager';

const video = { id: 'adVideo_123', snippet: { title: 'Tea', channelId: 'teahouse' }, statistics: { viewCount: '7' } };
const channel = { id: 'teahouse', snippet: { title: 'Tea House' } };
let answers: Record<string, object>;
let asked: string[];
let manager: VideoAdsManager;

beforeEach(() => {
  Object.assign(adsSdkSettings, { embeddedInPlayer: true, servicePlayerMode: true });
  answers = { videos: { items: [video] }, channels: { items: [channel] } };
  asked = [];
  // Taken before the spy is installed. Afterwards, the prototype's `open` would be the mock, which
  // would call itself.
  const { open } = XMLHttpRequest.prototype;
  vi.spyOn(XMLHttpRequest.prototype, 'open').mockImplementation(function (this: XMLHttpRequest, method, url) {
    // For an address with "v3/videos?", `kind` is "videos", which is also the key in `answers`. An
    // address without such a part makes the destructuring throw.
    const [, kind] = /v3\/(\w+)\?/.exec(String(url))!;
    asked.push(kind);
    open.call(this, method, URL.createObjectURL(new Blob([JSON.stringify(answers[kind])])), true);
  });
  // The setter does nothing, so images that are given an address during a test don't load it.
  vi.spyOn(HTMLImageElement.prototype, 'src', 'set').mockReturnValue();
});

afterEach(() => {
  // Comes before the mocks are restored, so that requests or images caused by the destruction
  // still meet the stubs.
  manager.destroy();
  vi.restoreAllMocks();
});

/** Plays an ad that is a video of the service. */
function startServiceVideo(): VastAd {
  // Uses the same id as the prepared answer, because the lookup rejects an answer about another
  // video.
  const url = `https://www.zuvio.com/watch?v=${video.id}`;
  const bitrates = { minBitrate: 0, maxBitrate: 0, width: 0, height: 0 };
  const creative = new LinearCreative();
  creative.mediaFiles.push({ url, delivery: 'progressive', mimeType: 'video/mp4', ...bitrates });
  const ad = new VastAd();
  ad.creatives.push(creative);
  ad.setSelectedCreative(creative);
  manager = new VideoAdsManager([ad]);
  // Without `prepareAdInfo`, the lookup isn't made, and the tests would wait in vain for the
  // channel event.
  const settings = Object.assign(new AdsRenderingSettings(), { prepareAdInfo: true });
  const player = new FakeAdPlayer();
  manager.configure(new AdDisplayContainer(document.createElement('div'), null, player.api, () => ''), settings);
  manager.init();
  manager.start();
  return ad;
}

test('an ad that is a video of the service gets to know its title and channel', async () => {
  const ad = startServiceVideo();
  // The lookup waits for its requests, so a listener added after the start is still in time.
  await new Promise((resolve) => manager.listen('zuvioChannelMetadata', resolve));
  expect(ad.videoMetadata).toMatchObject({ videoId: video.id, title: 'Tea', isListed: true, viewCount: 7 });
  expect(ad.channelInfo).toMatchObject({ channelId: 'teahouse', authorName: 'Tea House' });
});

test('an unlisted video keeps its channel to itself; a card that needs none still stands beside it', async () => {
  answers.videos = { items: [{ ...video, status: { privacyStatus: 'unlisted' } }] };
  const ad = startServiceVideo();
  vi.spyOn(ad, 'isSkippableInstreamAd').mockReturnValue(true);
  const image = { image_url: 'https://tea.example/image' };
  const website = { headline: 'Tea', icon: image, banner_image: image };
  const placement = { show_in_companion: true };
  // The product card matters: if the ad had only website cards, the channel would be looked up
  // even for an unlisted video.
  ad.adCards = [
    new AdCard({ type: CardTypeCode.TYPE_PRODUCT }),
    new AdCard({ type: CardTypeCode.TYPE_WEBSITE, placement, website_card: website }),
  ];
  await new Promise((resolve) => manager.listen('zuvioChannelMetadata', resolve));
  expect(ad.channelInfo).toBeUndefined();
  expect(asked).toEqual(['videos']);
  // The event is raised before the companion is added, so the test polls for it.
  await expect.poll(() => ad.companionEntries.length).toBe(1);
});

test('a website card takes from the channel what it lacks, as text', () => {
  const ad = startServiceVideo();
  // The ampersand and the quotes show that values are escaped for XML attributes.
  const action = { target: 'https://tea.example/?a=1&b="2"' };
  const card = { type: CardTypeCode.TYPE_WEBSITE, placement: { show_in_cta: true }, action: [action] };
  ad.adCards = [new AdCard(card)];
  const info = { authorName: '<Tea>', channelIconThumbnailUrl: 'https://tea.example/icon' };
  expect(buildWebsiteCardInfoCardsXml(ad, info as never)).toBe(
    '<Extension type="InfoCards"><card type="TYPE_WEBSITE">' +
      '<action target="https://tea.example/?a=1&amp;b=&quot;2&quot;" title=" " type="TYPE_EXTERNAL"/>' +
      '<placement hide_in_drawer="true" show_in_cta="true"/>' +
      '<website_card headline="&lt;Tea&gt;" description=""><icon image_url="https://tea.example/icon"/></website_card>' +
      '</card></Extension>',
  );
});
