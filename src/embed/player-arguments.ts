import { getConfigValueOrUndefined } from '../base/page/config-registry';
import type { PlayerArgs } from '../videodata/argument-parsers';

/** Adds arguments that the frame's page knows: the address of the page around it, and its setting for autoplay. */
export function completeArguments(args: PlayerArgs): void {
  const { referrer } = document;
  if (window.parent !== window && referrer && referrer !== location.href) args.loaderUrl = referrer;
  if (getConfigValueOrUndefined('LIGHTWEIGHT_AUTOPLAY')) args.autoplay = '1';
}
