import { getKetraIdOrOverride, getWafrelIdOrOverride } from '../../base/ads/advertising-ids';
import { clearGuardedTimeout, setGuardedTimeout } from '../../base/timing/timers';

/** Milliseconds for which a request for ads waits. */
const PATIENCE = 1000;

/** By which advertisers know the viewer, or a word that tells why there is none. What is known already comes at once. */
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
    // The getter may be that of another script, whose errors have classes of their own. Only an earlier time-out counts.
    (error) => answer(!timer && error?.isTimeout ? missing : failed),
  );
  if (known !== undefined) return known;
  return new Promise((resolve) => {
    settle = resolve;
    timer = setGuardedTimeout(() => resolve(missing), PATIENCE);
  });
}
