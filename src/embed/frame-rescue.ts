import { FRAME_ANSWER_PATIENCE, FRAME_PAGE_PATIENCE, startPatience } from '../base/net/patience';
import { toWebUrl } from '../base/net/safe-urls';
import { mainWebHost, privacyEnhancedHost } from '../base/page/service-settings';
import { isBlank } from './widget-connection';

/**
 * What a host page that makes its frame itself writes on it until the scripting interface comes: when it asked for the
 * frame's page, when that had loaded, and whether the frame has said a word.
 */
interface FrameHistory extends DOMStringMap {
  askedAt?: string;
  loadedAt?: string;
  hasSpoken?: string;
}

/**
 * Loads a player's frame again while nobody answers from it: its page or the script in it got lost on the way. What this
 * returns gives the frame up.
 */
export function rescueFrame(frame: HTMLIFrameElement): (() => void) | undefined {
  const { askedAt, loadedAt, hasSpoken }: FrameHistory = frame.dataset;
  if (hasSpoken) return undefined;
  let endPatience = () => {};
  /** Each rescue makes the times twice as long. */
  let ratio = 1;
  let isPageAwaited = isBlank(frame);
  const rescueAfter = (delay: number) => {
    const { src } = frame;
    endPatience();
    endPatience = startPatience(() => {
      if (!frame.contentWindow || !mustAnswer(frame)) return;
      const isLate = isPageAwaited && !isBlank(frame);
      isPageAwaited = false;
      if (!isLate && frame.src === src) {
        // The page's history stays as it is.
        frame.contentWindow.location.replace(toWebUrl(src));
        ratio *= 2;
      }
      rescueAfter(FRAME_PAGE_PATIENCE * ratio);
    }, delay);
  };
  const onLoad = () => {
    if (isBlank(frame)) return;
    isPageAwaited = false;
    rescueAfter(FRAME_ANSWER_PATIENCE * ratio);
  };
  const onMessage = ({ source }: MessageEvent) => {
    if (source && source === frame.contentWindow) stop();
  };
  const onOnline = () => rescueAfter(0);
  const stop = () => {
    endPatience();
    window.removeEventListener('online', onOnline);
    for (const target of [frame, window]) target.removeEventListener('load', onLoad);
    window.removeEventListener('message', onMessage);
  };
  frame.addEventListener('load', onLoad);
  window.addEventListener('message', onMessage);
  // The browser fetches a lazy one when the viewer gets near it.
  if (frame.loading === 'lazy') return stop;
  // The host page waits for a frame that was there before this script, unless the script came later still.
  window.addEventListener('load', onLoad);
  // The network is back: the frame's page, or its script, has probably failed.
  window.addEventListener('online', onOnline);
  const now = performance.now();
  const waitedFor = now - Number(loadedAt ?? askedAt ?? now);
  rescueAfter((loadedAt ? FRAME_ANSWER_PATIENCE : FRAME_PAGE_PATIENCE) - waitedFor);
  return stop;
}

/** Others play without a word to this page: they don't know it, or no message gets through to them. */
function mustAnswer(frame: HTMLIFrameElement): boolean {
  const { sandbox, src, srcdoc } = frame;
  const isOpen = ['allow-scripts', 'allow-same-origin'].every((right) => sandbox.contains(right));
  // A page can show something else in it until the viewer wants the video.
  if (srcdoc || !(isOpen || !frame.hasAttribute('sandbox'))) return false;
  const { host, searchParams } = new URL(src || 'about:blank');
  // Other sites send the frame on to an address that this page doesn't know.
  const isOnService = host === mainWebHost || host === privacyEnhancedHost;
  return isOnService && searchParams.get('enablejsapi') === '1' && searchParams.get('origin') === window.origin;
}
