/** Milliseconds that a loaded frame has to answer, and that its page has to come. Each rescue makes them twice as long. */
const answerTimeout = 3000;
const loadTimeout = 12_000;

/** Loads a player's frame again while nobody answers from it: its page or the script in it got lost on the way. */
export function rescueFrame(frame: HTMLIFrameElement): void {
  let timer: number | undefined;
  let patience = 1;
  const reloadAfter = (delay: number) => {
    clearTimeout(timer);
    timer = window.setTimeout(() => {
      if (!frame.contentWindow || !mustAnswer(frame.src)) return;
      // The page's history stays as it is.
      frame.contentWindow.location.replace(frame.src);
      patience *= 2;
      reloadAfter(loadTimeout * patience);
    }, delay);
  };
  const onLoad = () => reloadAfter(answerTimeout * patience);
  const onMessage = ({ source }: MessageEvent) => {
    if (!source || source !== frame.contentWindow) return;
    clearTimeout(timer);
    frame.removeEventListener('load', onLoad);
    window.removeEventListener('message', onMessage);
  };
  frame.addEventListener('load', onLoad);
  window.addEventListener('message', onMessage);
  // The browser fetches a lazy one when the viewer gets near it.
  if (frame.loading !== 'lazy') reloadAfter(loadTimeout);
}

/** A frame that doesn't know this page plays without a word to it. */
function mustAnswer(address: string): boolean {
  const params = new URLSearchParams(address.split('?')[1]);
  return params.get('enablejsapi') === '1' && params.get('origin') === window.origin;
}
