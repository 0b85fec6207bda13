import { DomListenerGroup, type DomListenerRecord } from '../../base/dom/dom-listener-group';
import { isBrisaBrowser } from '../../base/page/user-agent';
import { getStoredVolume, setStoredValue, THIRTY_DAYS } from '../../base/storage/stored-values';
import type { MediaElement } from '../../media/element/media-element';
import type { ApplicationContext, VolumeState } from './application-context';

const STORED_VOLUME = 'zv-player-volume';

/** Holds the volume that the viewer or the host has chosen, and sets it on the media element. */
export class Volume {
  state: VolumeState;
  /** The state that was last reported to the host. */
  private toldState: VolumeState | undefined;
  /**
   * Whether the player has muted itself to start a video, because the browser would have refused to start it with
   * sound.
   */
  mutedAutoplay = false;
  private readonly listeners: DomListenerGroup;
  private elementListener: DomListenerRecord | null = null;
  /**
   * The volume and the mute state that the player itself last set on the element. Any other value was set by somebody
   * else.
   */
  private appliedVolume = 0;
  private appliedMute = false;

  constructor(private readonly application: ApplicationContext) {
    const { storeUserVolume, mute } = application.config;
    this.state = storeUserVolume ? getStoredVolume() : { volume: 100, muted: mute };
    this.listeners = application.registerDisposable(new DomListenerGroup(this));
  }

  setMutedAutoplay(on: boolean): void {
    if (this.mutedAutoplay === on) return;
    this.mutedAutoplay = on;
    this.application.events.raiseInternalEvent('mutedautoplaychange', on);
  }

  setVolumeState({ volume, muted }: VolumeState, store = false): void {
    const { config } = this.application;
    if (!config.supportsMute) return;
    this.state = { volume, muted };
    if (!muted) this.setMutedAutoplay(false);
    if (store && config.storeUserVolume && !config.usesMediaVolume) this.storeVolume();
    this.applyVolumeToElement();
    if (!config.usesMediaVolume || this.isElementSilentAboutVolume()) this.raiseVolumeChange();
  }

  /** Reports the current state to the host if it has changed. */
  raiseVolumeChange(isStorable = this.application.config.storeUserVolume): void {
    const { state, toldState } = this;
    if (state.volume === toldState?.volume && state.muted === toldState.muted) return;
    this.toldState = state;
    const change = isStorable ? { ...state } : { ...state, unstorable: true };
    this.application.events.raiseApiEvent('onVolumeChange', change);
  }

  /**
   * Whether the element doesn't fire "volumechange" at the moment. Brisa doesn't fire it while the element has no
   * source.
   */
  private isElementSilentAboutVolume(): boolean {
    return isBrisaBrowser() && !this.application.elements.mediaElement?.getSrc();
  }

  /** Stores the volume twice: for the rest of this browser session, and for thirty days. */
  private storeVolume(): void {
    const value = { volume: Math.floor(this.state.volume), muted: this.state.muted };
    setStoredValue(STORED_VOLUME, value);
    setStoredValue(STORED_VOLUME, value, THIRTY_DAYS);
  }

  /** Sets the volume on the media element. `share` is the fraction of the chosen volume to apply, for fades. */
  applyVolumeToElement(share = 1): void {
    const { elements, players } = this.application;
    const { mediaElement } = elements;
    if (!mediaElement || players.getVideoData().isForcedMute) return;
    mediaElement.setVolume((share * this.state.volume * this.getGain()) / 100);
    mediaElement.setMuted(this.state.muted);
    this.noteApplied(mediaElement);
  }

  private getGain(): number {
    const { config, players } = this.application;
    return config.usesMediaVolume ? 1 : players.getVideoData().getLoudnessGain(config);
  }

  /** Stores the volume that the element really has now, because some elements don't accept every value. */
  private noteApplied(element: MediaElement): void {
    this.appliedVolume = element.getVolume();
    this.appliedMute = element.isMuted();
  }

  /**
   * Mutes the element if its video must not be heard, or if the host page has blacked out the player. In all other
   * cases, ends this muting.
   */
  applyMuteOverride(): void {
    const { config, elements, players } = this.application;
    if (players.getVideoData().isForcedMute || config.blackout) {
      elements.mediaElement?.startForcedMute();
    } else {
      elements.mediaElement?.stopForcedMute();
      this.setVolumeState(this.state);
    }
  }

  /** Takes over volume changes that are made on this element from now on. With null, stops following any element. */
  followElementVolume(element: MediaElement | null): void {
    if (this.elementListener) this.listeners.unlisten(this.elementListener);
    this.elementListener = null;
    if (!element) return;
    this.noteApplied(element);
    const follow = this.application.config.usesMediaVolume ? this.readElementVolume : this.adoptForeignChange;
    this.elementListener = this.listeners.listen(element, 'volumechange', () => follow.call(this, element));
  }

  private readElementVolume(element: MediaElement): void {
    const volume = Math.floor(element.getVolume() * 100);
    this.state = { volume: Math.max(0, Math.min(100, volume)), muted: element.isMuted() };
    if (!this.state.muted) this.setMutedAutoplay(false);
    this.raiseVolumeChange(true);
  }

  /**
   * Takes over a volume that was set on the element itself, for example by the browser's controls. Ignores it while
   * another player is shown, such as an ad's, or while the sound must stay off.
   */
  private adoptForeignChange(element: MediaElement): void {
    const { config, players } = this.application;
    const volume = element.getVolume();
    const muted = element.isMuted();
    const isVolumeOwn = volume === this.appliedVolume;
    const isKept =
      players.presentingPlayer !== players.mainPlayer || config.blackout || players.getVideoData().isForcedMute;
    if (isKept || (isVolumeOwn && muted === this.appliedMute)) return;
    const level = isVolumeOwn ? this.state.volume : Math.min((100 * volume) / this.getGain(), 100);
    this.setVolumeState({ volume: level, muted }, true);
  }
}
