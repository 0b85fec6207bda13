import { adErrors, createAdLoadError } from '../core/ad-errors';
import { createExtension, type SkippabilityExtension, type SkippableAdTypeExtension } from '../model/vast-extensions';
import { getLastChildNamed } from './element-readers';
import { parseCustomTracking } from './tracking-lists';
import { parseTimeOffset, readText } from './vast-values';

/** Reads whether and when the ad can be skipped. Throws if this is invalid, so that the whole response fails. */
export function parseSkippabilityExtension(extension: Element): SkippabilityExtension {
  const rule = extension.firstElementChild;
  const kind = rule && readText(rule);
  if (!rule || (kind !== 'skippable' && kind !== 'nonskippable')) throw createAdLoadError(adErrors.invalidSkippability);
  const offset = parseTimeOffset(rule.getAttribute('offset'));
  if (kind === 'skippable' && !offset) throw createAdLoadError(adErrors.invalidSkipOffset);
  return createExtension({ kind, offset });
}

/** Reads tracking addresses. An ad with addresses for skips can be skipped. */
export function parseBrentaExtension(extension: Element): SkippableAdTypeExtension {
  const tracking = parseCustomTracking(extension);
  const isSkippable = tracking.getTrackingEntries('skip').length > 0;
  return createExtension({ skippableAdType: isSkippable ? 'Generic' : undefined }, tracking);
}

export function parseUlmarExtension(extension: Element): SkippableAdTypeExtension {
  const type = getLastChildNamed(extension, 'SkippableAdType');
  return createExtension({ skippableAdType: type && readText(type) }, parseCustomTracking(extension));
}
