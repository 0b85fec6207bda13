/*
 * Prepares the toolkit once when the page loads, then waits for one of two buttons. The first
 * requests a tag through `loader`; when the answer has arrived, the `adsManagerLoaded` listener
 * creates a manager, attaches its listeners and starts it. The manager's pause and resume requests
 * then switch between the ads and the content. The second button bypasses the loader and calls a
 * function in the toolkit's frame.
 */
import { AdsRenderingSettings, adsSdkSettings } from '../../src/ads/toolkit/core/settings';
import type { AdsManager } from '../../src/ads/toolkit/managers/ads-manager';
import { AdsRequest } from '../../src/ads/toolkit/model/ads-request';
import type { AdsManagerLoadedEvent } from '../../src/ads/toolkit/requests/ads-loader';
import { createStandaloneDisplay, createStandaloneLoader } from '../../src/ads/toolkit/standalone/standalone-toolkit';
import { getDirectActivityMonitor } from '../../src/ads/toolkit/tracking/direct-monitor';
import { startStandaloneViewability } from '../../src/ads/viewability/standalone/standalone-measurement';
import { setPageGlobal } from '../../src/base/page/page-globals';
import { claimFlashPlugin } from './stand-in-movie';

/** The script of the page /ads/toolkit. It plays ads over the page's own video. */
const find = <Type extends HTMLElement>(selector: string) => document.querySelector<Type>(selector)!;
const content = find<HTMLVideoElement>('#content');
const ads = find('#ads');
const name = new URLSearchParams(location.search).get('ad') ?? 'video';
// Must come before the movie is embedded, because the observer only notices later changes.
if (name === 'movie') claimFlashPlugin(ads);
if (name === 'slate') adsSdkSettings.usesCompanionsAsEndSlate = true;

// Tells the toolkit not to load the ad network's own tag: this service doesn't have it.
setPageGlobal('vak.video.client.tagged', true);
startStandaloneViewability();
// The toolkit's frame asks by this name how visible the element is.
getDirectActivityMonitor().adElements.set('ads', ads);
const display = createStandaloneDisplay(ads);
const loader = createStandaloneLoader(ads);
display.setSize(-1, -1);

const shownEvents = [
  'loaded',
  'start',
  'impression',
  'click',
  'complete',
  'log',
  'adError',
  'allAdsCompleted',
] as const;

function tell(text: string): void {
  find('#events').append(Object.assign(document.createElement('li'), { textContent: text }));
}

function showAds(areShown: boolean): void {
  // The style sheet hides `#ads` by `visibility`, so it keeps its size and can be measured before
  // an ad shows.
  ads.classList.toggle('playing', areShown);
  if (areShown) content.pause();
  else void content.play();
}

loader.listen('adError', ({ error }) => tell(`adError ${error}`));
loader.listen('adsManagerLoaded', (event: AdsManagerLoadedEvent) => {
  const settings = new AdsRenderingSettings();
  const manager: AdsManager = event.getAdsManager(display, settings, content);
  for (const type of shownEvents) {
    // Only events that carry an error add it to their line.
    manager.listen(type, (raised) => tell('error' in raised ? `${type} ${raised.error}` : type));
  }
  // Listeners are attached before `init` and `start`, so that no event is missed.
  manager.listen('contentPauseRequested', () => showAds(true));
  manager.listen('contentResumeRequested', () => showAds(false));
  manager.resize(ads.offsetWidth, ads.offsetHeight, 'normal');
  manager.init('normal');
  manager.start();
});

find('#play').onclick = () => {
  display.initialize();
  const adTagUrl = `${location.origin}/ads/toolkit-tag?name=${encodeURIComponent(name)}`;
  // With the player at its full width, this is 640 by 360.
  const size = { linearSlotWidth: ads.offsetWidth, linearSlotHeight: ads.offsetHeight };
  loader.requestPlayerAds(Object.assign(new AdsRequest(), { adTagUrl, ...size }));
};

find('#drive').onclick = () => {
  display.initialize();
  // No manager asks for a pause here, so the ads are made visible by hand and the content plays
  // on.
  ads.classList.add('playing');
  const bridge = find<HTMLIFrameElement>('iframe[src*="/bridge"]').contentWindow as Window & {
    playAd?(url: string): void;
  };
  // Does nothing if the frame hasn't defined `playAd` yet.
  bridge.playAd?.(`${location.origin}/ads/rails.mp4`);
};
