import type { AdPlaybackOptions } from '../display/ad-playback-options';

type OptionName = keyof AdPlaybackOptions;

/** Under which names the options travel between frames. */
const valueNames: Readonly<Partial<Record<OptionName, string>>> = {
  adFormat: 'adFormat',
  contextualCreativeId: 'adlumeAgcid',
  contentVideoId: 'contentVideoDocId',
  annotationTracking: 'ctaAnnotationTrackingEvents',
  timeout: 'loadVideoTimeout',
  queryId: 'adQemId',
  endscreenTracking: 'endscreenAdTracking',
};

const flagNames: Readonly<Partial<Record<OptionName, string>>> = {
  showsAnnotations: 'showAnnotations',
  disablesViewCounts: 'viewCountsDisabled',
  disablesPersonalizedAds: 'ibaDisabled',
  isPreloaded: 'enablePreloading',
  isPharma: 'isPharma',
  startsByItself: 'useAutoplayFlag',
  waitsForInfoCards: 'waitForVastInfoCardsXml',
  suppressesCreatorEndscreen: 'suppressCreatorEndscreen',
  isSkippableAction: 'isPaxonAction',
};

/** What a frame doesn't tell of is off or unknown. */
export function parsePlaybackOptions(given: Readonly<Record<string, unknown>> = {}): AdPlaybackOptions {
  const options: Partial<Record<OptionName, unknown>> = { slotPosition: -1, extraPlayerVars: {} };
  for (const [option, name] of Object.entries(valueNames)) options[option as OptionName] = given[name];
  for (const [option, name] of Object.entries(flagNames)) options[option as OptionName] = given[name] === true;
  return options as unknown as AdPlaybackOptions;
}
