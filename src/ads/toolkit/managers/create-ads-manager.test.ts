/*
 * Checks that an ad's selected creative, together with the global `vpaidMode`, decides how the ad
 * is played, and that ads without a playback type are refused with an error. The ads are put
 * together by hand. Because the mode is shared state, each row sets it before asking, and it goes
 * back to 1 after each test.
 */
import { afterEach, expect, test } from 'vitest';
import { adsSdkSettings } from '../core/settings';
import { LinearCreative, type MediaFile } from '../model/creatives';
import { CompanionCreative } from '../model/resource-creatives';
import { VastAd } from '../model/vast-ad';
import { createAdsManager, getAdPlaybackType } from './create-ads-manager';

afterEach(() => {
  adsSdkSettings.vpaidMode = 1;
});

const program = { url: 'https://ads.test/unit.js', mimeType: 'application/javascript', apiFramework: 'VPAID' };

function makeAd(adSystem: string, isLinear: boolean, file?: object): VastAd {
  const creative = isLinear
    ? new LinearCreative()
    : new CompanionCreative('', { width: 300, height: 50 }, 'IFrame', undefined, '');
  if (file && creative instanceof LinearCreative) creative.mediaFiles.push(file as MediaFile);
  const ad = Object.assign(new VastAd(), { adSystem });
  ad.creatives.push(creative);
  ad.setSelectedCreative(creative);
  return ad;
}

/**
 * The overlay is only added to the list. The video stays selected, and only the selected creative
 * decides the type.
 */
function makeAdWithBoth(): VastAd {
  const ad = makeAd('ADLUME', true);
  ad.creatives.push(...makeAd('ADLUME', false).creatives);
  return ad;
}

// With mode 0 the program fails the `vpaid` test and falls through to `video`, because its
// creative is linear.
test.each([
  ['a video', makeAd('Test', true), 1, 'video'],
  ['a program', makeAd('Test', true, program), 1, 'vpaid'],
  ['a program where none may run', makeAd('Test', true, program), 0, 'video'],
  ['an overlay', makeAd('Test', false), 1, 'overlay'],
  ['a video that was chosen before an overlay', makeAdWithBoth(), 1, 'video'],
  ['nothing to show', new VastAd(), 1, undefined],
])('%s', (_, ad, vpaidMode, type) => {
  adsSdkSettings.vpaidMode = vpaidMode;
  expect(getAdPlaybackType(ad)).toBe(type);
});

test('what nobody can play has no manager', () => {
  expect(() => createAdsManager([])).toThrow('no ads');
  // A single ad is never mixed, so this reaches the check for a missing manager.
  expect(() => createAdsManager([new VastAd()])).toThrow('failed to determine ad type');
});
