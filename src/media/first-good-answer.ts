import { nowMs } from '../base/page/page-clock';
import { clearGuardedTimeout, setGuardedTimeout } from '../base/timing/timers';
import type { EarlyAnswer, EarlyMediaRequest, MediaAnswer } from './early-picture';

/** If the page's request has no answer after this many milliseconds, the player's own address is requested, too. */
const PATIENCE = 1000;
/**
 * If there is no answer for this many milliseconds more, the other host is requested, too. On a slow network, that costs
 * time: nothing else may delay the answers.
 */
const LONGER_PATIENCE = 2000;
/**
 * The player waits at least this many milliseconds for the answer to the page's request: that may have arrived while
 * the page was too busy to handle it.
 */
const LEAST_PATIENCE = 200;
/**
 * If all addresses have refused the request except for a silent one, the player gets the refusal after this many
 * milliseconds. That costs no time: the player would pause for as long before it requests the media again.
 */
const LAST_PATIENCE = 1500;

/** The player's own request for media that the page has already requested. */
export interface OwnRequest {
  /**
   * Called when the player sends a request. Called with the page's request if that is faster after all: its answer then
   * counts.
   */
  onSent(early?: EarlyMediaRequest): void;
  /** Returns the address of the same media on the other host. */
  getOtherUrl(): string;
  /** Called if the other host has given the first good answer. */
  onOtherHost(): void;
}

/**
 * Returns the first good answer, no matter who gives it. If the early request is late or has failed, also requests the
 * media at the player's own address: the page's address may have expired, or lead to a busy server. If there is no good
 * answer there either, requests the media from the other host.
 *
 * @param ownUrl is undefined if the page has used the same address
 */
export function getFirstGoodAnswer(
  early: EarlyAnswer,
  ownUrl: string | undefined,
  { onSent, getOtherUrl, onOtherHost }: OwnRequest,
  isWanted: () => boolean,
): Promise<MediaAnswer> {
  return new Promise((resolve) => {
    const others = new Set<AbortController>();
    let latest: Promise<MediaAnswer>;
    let unanswered = 0;
    let timer: number;
    let isOver = false;

    const end = (response: Promise<MediaAnswer>) => {
      isOver = true;
      clearGuardedTimeout(timer);
      for (const other of others) other.abort();
      resolve(response);
    };
    const follow = (response: Promise<MediaAnswer>, patience: number, onGood: () => void) => {
      latest = response;
      unanswered++;
      timer = setGuardedTimeout(askNext, patience);
      const onRefused = () => {
        unanswered--;
        if (isOver) return;
        if (!unanswered && !nextUrls.length) end(response);
        else if (response === latest) {
          clearGuardedTimeout(timer);
          if (nextUrls.length) askNext();
          else timer = setGuardedTimeout(() => end(response), LAST_PATIENCE);
        }
      };
      response.then((answer) => {
        if (isOver) {
          answer.body
            ?.getReader()
            .cancel()
            .catch(() => {});
        } else if (answer.ok) {
          if (isWanted()) onGood();
          end(response);
        } else onRefused();
      }, onRefused);
    };
    const ask = (url: string, onGood = () => {}) => {
      const other = new AbortController();
      others.add(other);
      onSent();
      const sentTime = nowMs();
      const response = fetch(url, { credentials: 'include', signal: other.signal });
      follow(response, LONGER_PATIENCE, () => {
        others.delete(other);
        // Another request was sent since: without this, the answer would seem faster than it was.
        if (response !== latest) onSent({ sentTime });
        onGood();
      });
    };
    const nextUrls = [() => ask(getOtherUrl(), onOtherHost)];
    if (ownUrl) nextUrls.unshift(() => ask(ownUrl));
    const askNext = () => {
      if (isWanted()) nextUrls.shift()?.();
    };
    const rest = early.sentTime + PATIENCE - nowMs();
    // Without an address of its own, the player asks the other host next. Until now, its scripts may have delayed the
    // answer.
    const patience = ownUrl ? Math.max(LEAST_PATIENCE, rest) : LONGER_PATIENCE + Math.max(0, rest);
    follow(early.response, patience, () => others.size && onSent(early));
  });
}
