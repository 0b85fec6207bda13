import { Event, EventDispatcher } from '../../../base/events/event-dispatcher';
import { ListenerGroup } from '../../../base/events/listener-group';
import { adsSdkSettings } from '../core/settings';
import type { CompanionEntry } from './companion-entry';
import { type CompanionSelectionCriteria, CompanionSelector } from './companion-selector';
import { makeImageCompanionRenderer } from './player-renderers';
import type { CompanionCreative, Size } from './resource-creatives';
import type { VastAd } from './vast-ad';

/** In pixels. Below a video, the service's page has no room for higher companions. */
const MAX_HEIGHT = 60;

export function prepareCompanions(ad: VastAd): void {
  for (const entry of ad.companionEntries) setCompanionOwner(entry, ad);
  if (!adsSdkSettings.servicePlayerMode) return;
  if (ad.isLinear()) {
    ad.companionEntries = ad.companionEntries.filter(({ creative }) => creative.height <= MAX_HEIGHT);
  }
  const creative = ad.companionEntries[0]?.creative;
  if (adsSdkSettings.pageRendersCompanions && creative?.resourceType === 'Static') {
    ad.playerRenderer = makeImageCompanionRenderer(ad, creative);
  }
}

function setCompanionOwner({ creative, alternatives }: CompanionEntry, ad: VastAd): void {
  creative.ad = ad;
  for (const alternative of alternatives) setCompanionOwner(alternative, ad);
}

/** Replaces all companions of the ad by one that the toolkit has made. */
export function setSingleCompanion(ad: VastAd, creative: CompanionCreative): void {
  creative.ad = ad;
  ad.companionEntries = [{ creative, alternatives: [], builtByToolkit: true }];
}

export function findCompanionsForSize(ad: VastAd, size: Size, criteria?: CompanionSelectionCriteria): CompanionEntry[] {
  return new CompanionSelector(size, criteria).selectCompanions(ad.getCompanionEntries());
}

/** A companion of the ad was shown or clicked. */
export class AdCompanionEvent extends Event {
  constructor(
    type: 'companionImpression' | 'companionClick',
    private readonly ad: VastAd,
  ) {
    super(type);
  }

  getAd(): VastAd {
    return this.ad;
  }
}

/** Passes on the events of companions, together with the ad to which they belong. */
export class CompanionEventRelay extends EventDispatcher {
  constructor(ad: VastAd, source: EventDispatcher) {
    super();
    const listeners = this.registerDisposable(new ListenerGroup(this));
    listeners.listen(source, 'companion_impression', () => {
      this.dispatchEvent(new AdCompanionEvent('companionImpression', ad));
    });
    listeners.listen(source, 'companion_click', () => this.dispatchEvent(new AdCompanionEvent('companionClick', ad)));
  }
}
