const QUARTER_MS = 300;

/**
 * Pretends that the browser has the Flash plug-in, which no browser has any more. Acts for the movie that the page
 * embeds.
 */
export function claimFlashPlugin(container: HTMLElement): void {
  const mimeTypes = { 'application/x-shockwave-flash': { enabledPlugin: {} } };
  Object.defineProperty(navigator, 'mimeTypes', { value: mimeTypes });
  const observer = new MutationObserver(() => {
    const movie = container.querySelector('embed');
    if (!movie) return;
    observer.disconnect();
    runMovie(movie);
  });
  observer.observe(container, { childList: true, subtree: true });
}

/** Gives the movie the methods of an ad, and fires the events of its playback. */
function runMovie(movie: HTMLEmbedElement): void {
  const handler = new URLSearchParams(movie.getAttribute('flashvars')!).get('vpaidEventHandler')!;
  const tell = (event: string, data?: object) =>
    (window as unknown as Record<string, (event: string, data?: object) => void>)[handler]?.(event, data);
  let quarters = 0;
  let timer = 0;
  const steps = ['AdVideoFirstQuartile', 'AdVideoMidpoint', 'AdVideoThirdQuartile', 'AdVideoComplete', 'AdStopped'];
  const play = () => {
    timer = window.setInterval(() => tell(steps[quarters++]), QUARTER_MS);
  };
  const stop = () => window.clearInterval(timer);
  Object.assign(movie, {
    handshakeVersion: () => '2.0',
    initAd: () => tell('AdLoaded'),
    startAd: () => {
      for (const event of ['AdStarted', 'AdImpression', 'AdVideoStart']) tell(event);
      play();
    },
    stopAd: () => {
      stop();
      tell('AdStopped');
    },
    pauseAd: stop,
    resumeAd: play,
    getAdLinear: () => true,
    getAdDuration: () => (4 * QUARTER_MS) / 1000,
    getAdRemainingTime: () => ((4 - quarters) * QUARTER_MS) / 1000,
  });
  tell('flashReady');
}
