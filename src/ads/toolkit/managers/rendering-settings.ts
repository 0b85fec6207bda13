/*
 * Checks the owner's partial settings and lays them over the current ones in a new object, so
 * neither argument changes. The shape is tested first, because the later checks read fields of the
 * given object.
 */
import { adErrors, createAdPlayError } from '../core/ad-errors';
import { AdsRenderingSettings } from '../core/settings';
import { adVideoMimeTypes } from '../display/ad-video-player';

/** MIME types of videos, and the kinds of all other ads. */
const acceptedTypes: readonly string[] = [...adVideoMimeTypes, 'Flash', 'Javascript', 'Image', 'Text'];

/** Merges the owner's settings into the current ones. Invalid numbers are replaced by the defaults. */
export function mergeRenderingSettings(
  current: AdsRenderingSettings,
  given: Partial<AdsRenderingSettings>,
): AdsRenderingSettings {
  if (!isRenderingSettingsShape(current, given)) {
    throw createAdPlayError(
      adErrors.invalidValue,
      undefined,
      'adsRenderingSettings should be instance of AdsRenderingSettings',
    );
  }
  // These fields don't fall back to the current settings. With a current bitrate of 500 and {}
  // given, the result has -1, the default timeout and no MIME types.
  const { bitrate = -1, loadTimeout, mimeTypes = [] } = given;
  validateMimeTypes(mimeTypes);
  const defaults = new AdsRenderingSettings();
  return Object.assign(new AdsRenderingSettings(), current, given, {
    bitrate: bitrate > 0 ? bitrate : -1,
    loadTimeout: Number(loadTimeout) > 0 ? Number(loadTimeout) : defaults.loadTimeout,
    mimeTypes,
  });
}

function isRenderingSettingsShape(current: AdsRenderingSettings, given: unknown): boolean {
  // A plain object passes too. A misspelt key isn't found in the current settings, so it is
  // rejected.
  return typeof given === 'object' && given !== null && Object.keys(given).every((key) => key in current);
}

function validateMimeTypes(mimeTypes: unknown): void {
  if (!Array.isArray(mimeTypes)) {
    throw createAdPlayError(adErrors.invalidUsage, undefined, 'adsRenderingSettings.mimeTypes should be an array');
  }
  const strange = mimeTypes.find((type) => !acceptedTypes.includes(type));
  if (strange !== undefined) {
    throw createAdPlayError(adErrors.invalidUsage, undefined, `Invalid or unsuppoted mime type ${strange}`);
  }
}
