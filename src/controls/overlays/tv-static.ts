import { AnimationFrameTimer } from '../../base/timing/animation-frame-timer';
import { OneShotTimer } from '../../base/timing/timers';
import { UiElement } from '../../ui/ui-component';

/** The noise is drawn this many times larger than the player, so that it can be shifted in each frame. */
const ZOOM = 1.5;
const FRAME_MS = 75;
const LEVELS = 35;
const BAND_HEIGHT = 75;
const BAND_STEP = 7;

/** Draws the noise of an old television set without a station. */
export class TvStaticNoise extends UiElement {
  private readonly canvas = this.element as Element as HTMLCanvasElement;
  private readonly context = getContext(this.canvas);
  private readonly frameTimer = this.registerDisposable(new AnimationFrameTimer(this.drawStaticFrame, window, this));
  /** Limits the frame rate: more pictures per second would look the same. */
  private readonly pauseTimer = this.registerDisposable(
    new OneShotTimer(() => this.frameTimer.startIfIdle(), FRAME_MS),
  );
  private noise = makeNoise(1, 1);
  private x = 0;
  private y = 0;
  private stepX = 0;
  private stepY = 0;
  private bandTop = -BAND_HEIGHT;

  constructor() {
    super({ tag: 'canvas', class: 'zvp-tv-static' });
  }

  override show(): void {
    super.show();
    this.drawStaticFrame();
  }

  override hide(): void {
    this.frameTimer.stop();
    this.pauseTimer.stop();
    super.hide();
  }

  /** Creates the noise. Must be called whenever the size changes. */
  prepareStaticNoise(width: number, height: number): void {
    if (!width || !height) return;
    this.canvas.width = width;
    this.canvas.height = height;
    this.noise = makeNoise(width, height);
    // In each frame, the noise moves by these steps. They are primes, so that it takes long until a frame repeats.
    this.stepX = findPrimeStep(width);
    this.stepY = findPrimeStep(height / 10);
    this.context.scale(ZOOM, ZOOM);
    this.context.fillStyle = 'rgba(255, 255, 255, 0.02)';
  }

  private drawStaticFrame(): void {
    const { width, height } = this.canvas;
    const spare = 1 - 1 / ZOOM;
    this.x = (this.x + this.stepX) % (width * spare);
    this.y = (this.y + this.stepY) % (height * spare);
    this.context.drawImage(this.noise, -this.x, -this.y);
    this.context.fillRect(0, this.bandTop, width, BAND_HEIGHT);
    this.bandTop = ((this.bandTop + BAND_HEIGHT + BAND_STEP) % height) - BAND_HEIGHT;
    this.pauseTimer.startTimerIfIdle();
  }
}

function getContext(canvas: HTMLCanvasElement): CanvasRenderingContext2D {
  const context = canvas.getContext('2d');
  if (!context) throw new Error('This browser has no canvas.');
  return context;
}

function makeNoise(width: number, height: number): HTMLCanvasElement {
  const canvas = document.createElement('canvas');
  canvas.width = width;
  canvas.height = height;
  const context = getContext(canvas);
  const image = context.createImageData(width, height);
  const pixels = new Uint32Array(image.data.buffer);
  for (let i = 0; i < pixels.length; i++) pixels[i] = 0xff000000 + Math.floor(LEVELS * Math.random()) * 0x010101;
  context.putImageData(image, 0, 0);
  return canvas;
}

/** Returns the first prime between 60 % of `n` and `n`. */
export function findPrimeStep(n: number): number {
  const start = Math.floor(0.6 * n);
  for (let p = Math.max(start, 2); p < n; p++) if (isPrime(p)) return p;
  return start;
}

function isPrime(n: number): boolean {
  for (let divisor = 2; divisor * divisor <= n; divisor++) if (n % divisor === 0) return false;
  return true;
}
