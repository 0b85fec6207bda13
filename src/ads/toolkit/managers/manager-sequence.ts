/*
 * Plays a fixed list of managers in order by moving `index` forward when the current one ends or
 * fails. Errors go through `passOver`, which logs them and then takes the same path as a normal
 * end, unless the last manager failed. After the last one the sequence asks for the content to
 * resume and destroys itself.
 */
import { AdErrorEvent, adErrors, createAdPlayError } from '../core/ad-errors';
import type { VastAd } from '../model/vast-ad';
import type { AdsManager } from './ads-manager';
import { ProxyAdsManager } from './proxy-ads-manager';

/** Runs managers of different kinds one after the other. If one fails, the next one starts. */
export class AdsManagerSequence extends ProxyAdsManager {
  readonly kind = 'sequence';
  protected override readonly missingDelegateText = 'Current ads manager not available.';
  private index = 0;

  constructor(private readonly managers: readonly AdsManager[]) {
    super(managers[0]);
    managers.forEach((manager, index) => {
      const podInfo = manager.getFirstAd()?.podInfo;
      // Each manager counts as one ad of a pod: the second of three gets position 2 of 3.
      if (podInfo) Object.assign(podInfo, { totalAds: managers.length, position: index + 1 });
    });
  }

  protected override peekNextAd(): VastAd | undefined {
    return this.managers[this.index + 1]?.getFirstAd();
  }

  /** Starts the current manager. If it can't be started, the next one takes its turn. */
  override start(): void {
    try {
      super.start();
    } catch (error) {
      this.passOver(error);
    }
  }

  protected override onDelegateError({ error }: AdErrorEvent): void {
    this.passOver(error);
  }

  private passOver(cause: unknown): void {
    const error = createAdPlayError(adErrors.mediaFailed, cause);
    const isLast = this.index === this.managers.length - 1;
    if (isLast) {
      this.dispatchEvent(new AdErrorEvent(error));
      return;
    }
    this.dispatchAdEvent('log', error);
    // A listener of `log` may have destroyed the sequence, and then nothing more may start.
    if (!this.isDisposed()) this.onDelegateEnd();
  }

  protected override onDelegateEnd(): void {
    this.releaseDelegate();
    this.index++;
    const next = this.managers[this.index];
    if (!next) {
      this.dispatchAdEvent('contentResumeRequested');
      this.destroy();
      return;
    }
    try {
      this.startDelegate(next);
    } catch (error) {
      // `passOver` comes back to this method, so managers are tried until one starts or the last
      // has failed.
      this.passOver(error);
    }
  }

  protected override releaseResources(): void {
    super.releaseResources();
    // This includes managers whose turn never came.
    for (const manager of this.managers) manager.destroy();
  }
}
