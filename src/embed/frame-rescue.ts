import { FRAME_ANSWER_PATIENCE, FRAME_PAGE_PATIENCE, startPatience } from '../base/net/patience';
import { toWebUrl } from '../base/net/safe-urls';
import { mainWebHost, privacyEnhancedHost } from '../base/page/service-settings';
import { isBlank } from './widget-connection';

/**
 * What a page notes on its frame before the scripting interface has loaded: when it requested the frame, when the frame
 * had loaded, and whether the frame has sent a message.
 */
interface FrameHistory extends DOMStringMap {
  askedAt?: string;
  loadedAt?: string;
  hasSpoken?: string;
}

/**
 * Reloads a player's frame until it sends a message: its page or script may have been lost on the network. Returns a
 * function that ends this.
 */
export function rescueFrame(frame: HTMLIFrameElement): (() => void) | undefined {
  const { askedAt, loadedAt, hasSpoken }: FrameHistory = frame.dataset;
  if (hasSpoken) return undefined;
  let endPatience = () => {};
  /** Multiplies all waiting times. Each reload doubles it. */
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
        // Unlike a new `src`, this adds no entry to the browser's history.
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
  // Browsers load a lazy frame only when the viewer scrolls near it. Until its "load" event, its silence doesn't count.
  if (frame.loading === 'lazy') return stop;
  // Also listens to the window, which fires "load" after all its frames: if the frame has loaded before this script,
  // its own event is missed.
  window.addEventListener('load', onLoad);
  // Reloads the frame when the browser is online again, because its page or script has probably failed.
  window.addEventListener('online', onOnline);
  const now = performance.now();
  const waitedFor = now - Number(loadedAt ?? askedAt ?? now);
  rescueAfter((loadedAt ? FRAME_ANSWER_PATIENCE : FRAME_PAGE_PATIENCE) - waitedFor);
  return stop;
}

/**
 * Whether the frame's player has to send messages to this page. If it doesn't have to, a silent frame may still play,
 * and isn't reloaded.
 */
function mustAnswer(frame: HTMLIFrameElement): boolean {
  const { sandbox, src, srcdoc } = frame;
  const isOpen = ['allow-scripts', 'allow-same-origin'].every((right) => sandbox.contains(right));
  // A frame with `srcdoc` doesn't have to answer: it may show something else until the viewer wants to see the video.
  if (srcdoc || !(isOpen || !frame.hasAttribute('sandbox'))) return false;
  const { host, searchParams } = new URL(src || 'about:blank');
  // Only addresses on the service count. Another site may redirect the frame to a player, but this page can't know
  // whether that sends messages.
  const isOnService = host === mainWebHost || host === privacyEnhancedHost;
  return isOnService && searchParams.get('enablejsapi') === '1' && searchParams.get('origin') === window.origin;
}
