/*
 * Hands calls such as `pause`, `skip` and `muteAd` to the manager that `getDelegate` returns at
 * that moment, so a subclass changes who gets them just by changing that answer. Without a
 * delegate such calls do nothing, the time getters return -1, and `failCurrentAd` stops this
 * manager instead. Volume, size and rendering settings go to the base class first and then to the
 * delegate.
 */
import type { AdError } from '../core/ad-errors';
import type { AdsRenderingSettings } from '../core/settings';
import type { VastAd } from '../model/vast-ad';
import { AdsManager, type ViewMode } from './ads-manager';

/** Base of managers that let other managers play, one at a time, and pass calls on to the current one. */
export abstract class DelegatingAdsManager extends AdsManager {
  /** In pixels; -1 until the first `resize`. */
  width = -1;
  height = -1;

  /** Returns the manager that plays now. */
  protected abstract getDelegate(): AdsManager | undefined;

  override peekCurrentAd(): VastAd | undefined {
    return this.getDelegate()?.peekCurrentAd();
  }

  override unload(): void {
    this.getDelegate()?.unload();
  }

  override failCurrentAd(error: AdError): void {
    const delegate = this.getDelegate();
    // With no delegate there is no ad to fail, so the whole manager stops instead of dropping the
    // error.
    if (delegate) delegate.failCurrentAd(error);
    else this.stop();
  }

  override pause(): void {
    this.getDelegate()?.pause();
  }

  override resume(): void {
    this.getDelegate()?.resume();
  }

  override skip(): void {
    this.getDelegate()?.skip();
  }

  override abandon(): void {
    this.getDelegate()?.abandon();
  }

  override getCurrentTime(): number {
    // -1 means that no time is known. `??` keeps a real 0 from the delegate, which `||` would turn
    // into -1.
    return this.getDelegate()?.getCurrentTime() ?? -1;
  }

  override getDuration(): number {
    return this.getDelegate()?.getDuration() ?? -1;
  }

  override getRemainingTime(): number {
    return this.getDelegate()?.getRemainingTime() ?? -1;
  }

  override getAdCpn(): string | undefined {
    return this.getDelegate()?.getAdCpn();
  }

  override setVolume(volume: number): void {
    super.setVolume(volume);
    this.getDelegate()?.setVolume(volume);
  }

  override resize(width: number, height: number, viewMode: ViewMode): void {
    super.resize(width, height, viewMode);
    // Kept here so that the last size can still be read while there is no delegate or after it has
    // changed.
    this.width = width;
    this.height = height;
    this.getDelegate()?.resize(width, height, viewMode);
  }

  override setRenderingSettings(settings: Partial<AdsRenderingSettings>): void {
    super.setRenderingSettings(settings);
    this.getDelegate()?.setRenderingSettings(settings);
  }

  override reportSkipShown(): void {
    this.getDelegate()?.reportSkipShown();
  }

  override muteAdClicked(): void {
    this.getDelegate()?.muteAdClicked();
  }

  override muteAd(): void {
    this.getDelegate()?.muteAd();
  }

  override whyThisAdClicked(): void {
    this.getDelegate()?.whyThisAdClicked();
  }

  override whyThisAdClosed(): void {
    this.getDelegate()?.whyThisAdClosed();
  }

  override onHostFlashVpaidMessage(message: unknown): void {
    this.getDelegate()?.onHostFlashVpaidMessage(message);
  }
}
