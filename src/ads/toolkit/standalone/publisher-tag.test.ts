/*
 * Runs the sync step and the frame proxy against a small fake of the ad library that is placed on
 * the window before each test. The first test drives the step with fake timers, to tell requests
 * that resolve at once from those that wait. The second sends hand-made messages to the proxy and
 * reads its answers from the `postMessage` mock of the fake sender.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { toolkitHost } from '../../../base/page/ad-server-settings';
import { adsSdkSession } from '../core/session';
import { CompanionManager } from '../display/companion-manager';
import type { PublisherWindow } from '../display/publisher-tag';
import { AdsRequest } from '../model/ads-request';
import { PublisherTagProxy } from './publisher-tag-proxy';
import { syncPublisherTag } from './publisher-tag-sync';

/**
 * Loosens the type of the library, so that a fake with only a few of its functions can be assigned
 * and later deleted.
 */
const page = window as Omit<PublisherWindow, 'vexatag'> & { vexatag?: object };
const pubads = { setVideoContent: vi.fn(), isAdRequestFinished: vi.fn(() => false), getName: () => 'pubads' };
const companionAds = { getDisplayAdsCorrelator: () => '1234', refreshAllSlots: vi.fn() };

beforeEach(() => {
  vi.useFakeTimers();
  vi.clearAllMocks();
  page.vexatag = { cmd: [], pubads: () => pubads, companionAds: () => companionAds };
  page.norbixGetCompanionAdSlots = () => [{ slotId: 'a', adSizes: [{ adWidth: 300, adHeight: 250 }] }];
});
afterEach(() => {
  delete page.vexatag;
  vi.useRealTimers();
});

test('the library hears of each video once, and may take a second for it', async () => {
  const manager = new CompanionManager();
  const onDone = vi.fn();
  const sync = async (query: string) => {
    // The mock is shared by all calls, so it is cleared to make the result speak for this request
    // alone.
    onDone.mockClear();
    const adTagUrl = `https://ads.example/?${query}`;
    void syncPublisherTag(manager, Object.assign(new AdsRequest(), { adTagUrl })).then(onDone);
    // Advancing by 0 ms lets pending promises settle without firing the limit or the poll, so only
    // a step that was disposed at once counts as done.
    await vi.advanceTimersByTimeAsync(0);
    return onDone.mock.calls.length > 0;
  };
  expect(await sync('vid=1&cmsid=2')).toBe(false);
  expect(pubads.setVideoContent).toHaveBeenCalledWith('1', '2');
  // The correlator arrives as the string "1234" and is stored as a number; the one slot of 300 by
  // 250 becomes a nested list.
  expect([adsSdkSession.secondSessionId, adsSdkSession.companionSlotSizes]).toEqual([1234, [[[300, 250]]]]);
  await vi.advanceTimersByTimeAsync(999);
  expect(onDone).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(onDone).toHaveBeenCalled();
  // The first video is already known and the second has no `cmsid`, so neither waits.
  expect([await sync('vid=1&cmsid=2'), await sync('vid=2')]).toEqual([true, true]);

  expect(await sync('vid=3&cmsid=2')).toBe(false);
  pubads.isAdRequestFinished.mockReturnValue(true);
  // One poll interval is enough here, far below the limit of 1000 ms.
  await vi.advanceTimersByTimeAsync(100);
  expect(onDone).toHaveBeenCalled();
  manager.dispose();
});

test("only the toolkit's own frames may use the library", () => {
  const proxy = new PublisherTagProxy();
  const ask = (type: string, scope: string | null, origin = `https://${toolkitHost}`) => {
    const source = { postMessage: vi.fn() };
    const message = { name: 'vexa', type, data: { scope }, sid: 's', channel: Math.random().toString() };
    const event = new MessageEvent('message', { data: `vak://${JSON.stringify(message)}`, origin });
    // The event's constructor accepts only real windows and ports as the source, so the fake is
    // defined on the event afterwards.
    Object.defineProperty(event, 'source', { value: source });
    window.dispatchEvent(event);
    const [text] = source.postMessage.mock.calls[0] ?? [];
    return text && JSON.parse(text.slice(6)).data.returnValue;
  };
  expect(ask('isVexaPresent', 'proxy')).toBe(true);
  expect(ask('getName', 'pubads')).toBe('pubads');
  expect(ask('norbixGetCompanionAdSlots', null)).toHaveLength(1);
  expect(ask('getName', 'pubads', 'https://ads.example')).toBeUndefined();
  // "close" is a function of the window, but not one of the slot functions that the proxy agrees
  // to call.
  expect([ask('missing', 'pubads'), ask('close', null)]).toEqual([undefined, undefined]);
  proxy.dispose();
});
