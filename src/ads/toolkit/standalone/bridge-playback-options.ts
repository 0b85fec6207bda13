/*
 * Turns an untyped message from another frame into playback options. Two tables pair options with
 * their names in the message, one for values and one for flags, and the parser walks both of them.
 */
import type { AdPlaybackOptions } from '../display/ad-playback-options';

type OptionName = keyof AdPlaybackOptions;

/** Names of the options in messages between frames. */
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

/** Reads the options in a message. Those that the message doesn't contain are false or undefined. */
export function parsePlaybackOptions(given: Readonly<Record<string, unknown>> = {}): AdPlaybackOptions {
  // No table lists these two, so a message can't change them.
  const options: Partial<Record<OptionName, unknown>> = { slotPosition: -1, extraPlayerVars: {} };
  // Values are copied without a type check: a timeout sent as the string '8000' stays a string.
  for (const [option, name] of Object.entries(valueNames)) options[option as OptionName] = given[name];
  // Only a real true counts: the string 'true' or the number 1 gives false.
  for (const [option, name] of Object.entries(flagNames)) options[option as OptionName] = given[name] === true;
  return options as unknown as AdPlaybackOptions;
}
