import { Disposable } from '../../base/events/disposable';
import { subscribeGlobalTopic, subscribeGlobalTopicOnce } from '../../base/events/global-topics';
import { logError } from '../../base/logging/error-log';
import { getPageGlobal, pageWindow } from '../../base/page/page-globals';
import { OneShotTimer } from '../../base/timing/timers';
import { adsSdkSettings } from '../toolkit/core/settings';
import type { VastAd } from '../toolkit/model/vast-ad';
import { OutOfPlayerAdInfo } from './ad-info-dialog';
import { AdLogEvent, type AdLogFields } from './ad-log';
import type { AdModule } from './ad-module';
import { makeAdHoverTextButtonRenderer } from './why-this-ad';

/*
 * Companions are ads beside the player, which the page draws. The page offers global functions for them, each of which
 * may be missing.
 */

type PageFunction = (...args: unknown[]) => unknown;

const findPageFunction = (name: string) => {
  const value = getPageGlobal<PageFunction>(name);
  return typeof value === 'function' ? value : undefined;
};

/** Returns one of the page's functions for ads, or undefined. */
export const findAdFunction = (name: string) => findPageFunction(`zv.www.watch.ads.${name}`);

export const setPageAdId = (id: string) => findAdFunction('setAdId')?.(id);
export const showForcedMpu = (url: string) => findAdFunction('showForcedMpu')?.(url);

/** Tells the page's own ads the size of the slot, and the element that holds them. */
export function setCompanionSlotGlobals(): void {
  Object.assign(pageWindow, {
    norbix_ad_output: 'html',
    norbix_ad_height: '250',
    norbix_ad_format: '300x250_as',
    norbix_container_id: 'norbix_companion_ad_div',
  });
}

/** The button that explains why the companion is shown. */
let companionAdInfo: OutOfPlayerAdInfo | undefined;

/** Removes the companion that an earlier ad has left on the page. */
export function setPageCompanion(): void {
  findAdFunction('setCompanion')?.();
  companionAdInfo?.dispose();
  companionAdInfo = undefined;
}

/** Which calls of page functions wait until the page is ready. */
const pending = { ormetAds: false, companion: false };
let areOrmetAdsLoaded = false;
let mpuWaiter: MpuVisibilityWaiter | undefined;

export const hasLoadedOrmetAds = () => areOrmetAdsLoaded;

export function loadOrmetAds(): void {
  const load = findAdFunction('loadOrmet');
  load?.();
  areOrmetAdsLoaded ||= Boolean(load);
  pending.ormetAds = !load;
}

export function showPageCompanionAd(): void {
  const show = findPageFunction('norbix_show_companion_ad');
  const globals = findAdFunction('getGlobals')?.() as ArrayLike<unknown> | undefined;
  pending.companion = !show || !globals?.length;
  if (!pending.companion) show?.();
}

/** Makes the waiting calls as soon as the page is ready. Listens for as long as the page lives. */
export function watchPageReadiness(): void {
  subscribeGlobalTopic('showCompanionAdLoaded', () => pending.companion && showPageCompanionAd());
  subscribeGlobalTopic('watchAdsInit', () => pending.ormetAds && loadOrmetAds());
}

export function resetPageCompanions(): void {
  pending.ormetAds = pending.companion = areOrmetAdsLoaded = false;
  disposeMpuWaiter();
}

// The slot of 300x250 beside the player

const CHECK_INTERVAL = 1000;
const MAX_CHECKS = 5;
const NEEDED_CHECKS = 4;

/** Checks the slot once a second. It counts as visible if nearly all checks find it so. */
class MpuVisibilityWaiter extends Disposable {
  private checks = 0;
  private visibleChecks = 0;
  private resolve!: () => void;
  private reject!: (error?: Error) => void;
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.check(), CHECK_INTERVAL));
  readonly result = new Promise<void>((resolve, reject) => {
    this.resolve = resolve;
    this.reject = reject;
  });

  constructor() {
    super();
    this.timer.start();
  }

  private check(): void {
    this.checks++;
    if (findAdFunction('isOrmetAdVisible')?.() === true) this.visibleChecks++;
    if (this.visibleChecks >= NEEDED_CHECKS) this.resolve();
    else if (this.checks >= MAX_CHECKS) this.reject(new Error('Timed out waiting for MPU to become visible'));
    else this.timer.start();
  }

  protected override releaseResources(): void {
    this.reject();
    super.releaseResources();
  }
}

export function disposeMpuWaiter(): void {
  mpuWaiter?.dispose();
  mpuWaiter = undefined;
}

export function waitForMpuVisible(): Promise<void> {
  mpuWaiter ??= new MpuVisibilityWaiter();
  return mpuWaiter.result;
}

/** Shows a companion in the slot. Rejects if none becomes visible on the page. */
export async function showCompanionMpu(module: AdModule): Promise<void> {
  if (adsSdkSettings.pageRendersCompanions) {
    module.updateVantorCompanion({ zeltMpu: {} });
    return;
  }
  showPageCompanionAd();
  disposeMpuWaiter();
  await waitForMpuVisible();
}

/** Lets the page fill the slot with an ad of its own. `fields` describe the break in the log. */
export function fillCompanionSlot(module: AdModule, fields: AdLogFields): void {
  const impression = { ...fields, format: '2_3', at: '2_3', ad_sys: 'Adlume', trsp: '1' };
  showCompanionMpu(module).then(
    () => module.created && module.logger.logAdEvent(AdLogEvent.Shown, impression),
    () => {},
  );
}

// Why the companion is shown

const ADD_AD_INFO = 'addInstreamCompanionWtaUi';

export function scheduleCompanionAdInfo({ application }: AdModule, ad: VastAd): void {
  if (!application.config.experiments.isEnabled('desktop_companion_wta_support')) return;
  if (findAdFunction(ADD_AD_INFO)) addCompanionAdInfo(ad);
  else subscribeGlobalTopicOnce('watchAdsInit', () => addCompanionAdInfo(ad));
}

function addCompanionAdInfo(ad: VastAd): void {
  const add = findAdFunction(ADD_AD_INFO);
  if (!add) {
    logError(new Error('Watch page is not ready after WATCH_ADS_INIT event'));
    return;
  }
  companionAdInfo?.dispose();
  companionAdInfo = new OutOfPlayerAdInfo();
  companionAdInfo.bind(makeAdHoverTextButtonRenderer(ad.getExtension('why_this_ad', true)));
  add(companionAdInfo.element);
}
