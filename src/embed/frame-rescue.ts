/** Milliseconds that a loaded frame has to answer, and that its page has to come: each time twice as long. */
const answerTimeout = 3000;
const firstLoadTimeout = 8000;

/** Loads a player's frame again while nobody answers from it: its page or the script in it got lost on the way. */
export function rescueFrame(frame: HTMLIFrameElement, isLoaded = false): void {
  let timer: number | undefined;
  let loadTimeout = firstLoadTimeout;
  const reloadAfter = (delay: number) => {
    clearTimeout(timer);
    timer = window.setTimeout(() => {
      // The page's history stays as it is.
      frame.contentWindow?.location.replace(frame.src);
      loadTimeout *= 2;
      reloadAfter(loadTimeout);
    }, delay);
  };
  const onLoad = () => reloadAfter(answerTimeout);
  const onMessage = ({ source }: MessageEvent) => {
    if (source !== frame.contentWindow) return;
    clearTimeout(timer);
    frame.removeEventListener('load', onLoad);
    window.removeEventListener('message', onMessage);
  };
  frame.addEventListener('load', onLoad);
  window.addEventListener('message', onMessage);
  reloadAfter(isLoaded ? answerTimeout : loadTimeout);
}
