/** Finds out whether a host can be reached. Answers how to stop waiting for it. */
export function loadProbeImage(url: string, timeout: number, onDone: (isLoaded: boolean) => void): () => void {
  const image = new Image();
  const stop = () => {
    image.onload = image.onerror = null;
    window.clearTimeout(timer);
  };
  const finish = (isLoaded: boolean) => {
    stop();
    onDone(isLoaded);
  };
  const timer = window.setTimeout(() => finish(false), timeout);
  image.onload = () => finish(true);
  image.onerror = () => finish(false);
  image.src = url;
  return stop;
}
