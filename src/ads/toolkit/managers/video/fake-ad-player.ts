import { vi } from 'vitest';

/** A player whose state and time are set by the test. */
export class FakeAdPlayer {
  readonly cued: Record<string, unknown>[] = [];
  private readonly listeners = new Map<string, (event: { data: unknown }) => void>();
  private time = 0;
  muted = false;
  /** Called when a file is loaded or unloaded. Tests use this in place of a listener of the real player. */
  onDataChange = () => {};

  readonly api = {
    addEventListener: (name: string, listener: (event: { data: unknown }) => void) =>
      this.listeners.set(name, listener),
    removeEventListener: (name: string) => this.listeners.delete(name),
    cueVideoByPlayerVars: (vars: Record<string, unknown>, type: number) => {
      this.cued.push({ ...vars, type });
      this.onDataChange();
    },
    preloadVideoByPlayerVars: (vars: Record<string, unknown>) => this.cued.push(vars),
    loadVideoByPlayerVars: vi.fn(),
    playVideo: vi.fn(),
    pauseVideo: vi.fn(),
    canPlayType: (type: string) => type === 'video/mp4',
    getCurrentTime: () => this.time,
    getDuration: () => 20,
    getVideoLoadedFraction: () => 1,
    getPlayerSize: () => ({ width: 640, height: 360 }),
    getVideoData: () => ({ cpn: 'CPN' }),
    showControls: vi.fn(),
    hideControls: vi.fn(),
    getVolume: () => 100,
    isMuted: () => this.muted,
  };

  tell(name: string, data?: unknown): void {
    this.listeners.get(name)?.({ data });
  }

  reach(state: number, time = this.time): void {
    this.time = time;
    this.tell('onAdStateChange', state);
  }

  /** Moves on to this time, and lets the ad's timer run once. */
  playTo(time: number): void {
    this.time = time;
    vi.advanceTimersByTime(100);
  }
}
