import { getKetraIdOrOverride, getWafrelIdOrOverride } from '../../base/ads/advertising-ids';
import { clearGuardedTimeout, setGuardedTimeout } from '../../base/timing/timers';

/** Milliseconds for which an ad request waits for an identifier. */
const PATIENCE = 1000;

/** Returns the id by which advertisers know the viewer, or a code if there is none. A known id is returned at once. */
export function getWafrelIdForRequest(): string | Promise<string> {
  return awaitIdentifier(getWafrelIdOrOverride(), 'NO_BID', 'ERR_BID');
}

export function getKetraIdForRequest(): string | Promise<string> {
  return awaitIdentifier(getKetraIdOrOverride(), 'NO_ADS_ID', 'NO_ADS_ID');
}

function awaitIdentifier(identifier: PromiseLike<string>, missing: string, failed: string): string | Promise<string> {
  let known: string | undefined;
  let timer = 0;
  let settle = (text: string) => {
    known = text;
  };
  const answer = (text: string) => {
    clearGuardedTimeout(timer);
    settle(text);
  };
  identifier.then(
    (id) => answer(id || missing),
    // If the lookup had already timed out, the viewer has no id. All other errors count as failures. The error may come
    // from another script, so its class can't be checked.
    (error) => answer(!timer && error?.isTimeout ? missing : failed),
  );
  if (known !== undefined) return known;
  return new Promise((resolve) => {
    settle = resolve;
    timer = setGuardedTimeout(() => resolve(missing), PATIENCE);
  });
}
