/*
 * Follows a waterfall of three ads from a parsed response through two programs that stop by
 * themselves. The manager factory for videos is replaced by one that records what it creates, so
 * the number of programs shows whether a replacement was made. The recorded events show what the
 * page learns of it.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { adsSdkSettings } from '../core/settings';
import { AdDisplayContainer } from '../display/ad-display-container';
import { adsManagers } from '../managers/create-ads-manager';
import { ProgramAdsManager } from '../managers/programs/program-ads-manager';
import { FakeAdPlayer } from '../managers/video/fake-ad-player';
import { AdsRequest } from '../model/ads-request';
import type { AdList } from '../requests/ad-list';
import { AdResponseFetcher } from '../requests/ad-response-fetcher';
import { createWaterfallAdsManager } from './waterfall-ads-manager';

/** An ad whose events are raised by the test. */
class FakeProgram extends ProgramAdsManager {
  override readonly kind = 'vpaid';
}

/**
 * Kept because the test overwrites this entry of a table shared with other code.
 */
const { video } = adsManagers;
afterEach(() => {
  adsManagers.video = video;
  vi.restoreAllMocks();
});

/**
 * `map` passes the position as the index, so "a", "b" and "c" get the fallback indexes 0, 1 and 2.
 */
const writeAd = (id: string, index: number) => `<Ad id="${id}"><InLine><AdSystem>a</AdSystem>
  <Creatives><Creative><Linear><Duration>00:00:10</Duration><MediaFiles>
  <MediaFile type="video/mp4" delivery="progressive" width="1" height="1">https://ads.example/${id}.mp4</MediaFile>
  </MediaFiles></Linear></Creative></Creatives>
  <Extensions><Extension type="waterfall" fallback_index="${index}"/></Extensions></InLine></Ad>`;

test('a program that stops unseen leaves its place to the next ad, one that was seen to the content', async () => {
  Object.assign(adsSdkSettings, { embeddedInPlayer: false, servicePlayerMode: false });
  // Keeps images from loading, so that no tracking request leaves the test.
  vi.spyOn(HTMLImageElement.prototype, 'src', 'set').mockImplementation(() => {});
  const programs: FakeProgram[] = [];
  adsManagers.video = (ads) => {
    const program = new FakeProgram(ads);
    programs.push(program);
    return program;
  };
  const adsResponse = `<VAST version="3.0">${['a', 'b', 'c'].map(writeAd).join('')}</VAST>`;
  const request = Object.assign(new AdsRequest(), { adsResponse });
  const ad = await ((await new AdResponseFetcher(1000).fetch(request)) as AdList).nextAd();
  // Creates the first program directly; the one for the replacement comes from the same factory,
  // through the waterfall manager.
  const manager = createWaterfallAdsManager(adsManagers.video([ad]), ad);
  const events: string[] = [];
  for (const type of ['adError', 'impression', 'contentResumeRequested', 'allAdsCompleted'] as const) {
    manager.listen(type, () => events.push(type));
  }
  manager.configure(new AdDisplayContainer(document.createElement('div'), null, new FakeAdPlayer().api, () => ''));
  manager.init();
  manager.start();

  // Nothing of "a" was seen, so "b" takes over. The manager collects the remaining ads
  // asynchronously, hence the wait.
  programs[0].stop();
  await vi.waitFor(() => expect(programs).toHaveLength(2));
  expect(programs[1].getFirstAd()!.id).toBe('b');
  // An impression alone counts as seen, even though "start" was never raised.
  programs[1].reportAdEvent('impression');
  programs[1].stop();
  // The page hears nothing of the end of "a": there is no error, and the content resumes only
  // once, after "b".
  expect(events).toEqual(['impression', 'contentResumeRequested', 'allAdsCompleted']);
  // "c" was still available, but an ad that has been seen isn't replaced.
  expect(programs).toHaveLength(2);
});
