/** Loads an image to test whether its host can be reached. Returns a function that cancels the test. */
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
