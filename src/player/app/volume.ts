import { DomListenerGroup, type DomListenerRecord } from '../../base/dom/dom-listener-group';
import { isBrisaBrowser } from '../../base/page/user-agent';
import { getStoredVolume, setStoredValue, THIRTY_DAYS } from '../../base/storage/stored-values';
import type { MediaElement } from '../../media/element/media-element';
import type { ApplicationContext, VolumeState } from './application-context';

const STORED_VOLUME = 'zv-player-volume';

/** The volume that the viewer or the host chose, and how the media element gets it. */
export class Volume {
  state: VolumeState;
  /** What the host knows. */
  private toldState: VolumeState | undefined;
  /** Playback was started without sound, because the browser would have refused it otherwise. */
  mutedAutoplay = false;
  private readonly listeners: DomListenerGroup;
  private elementListener: DomListenerRecord | null = null;
  /** What the element has of the player. */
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

  /** Tells the host the current state, unless it knows it. */
  raiseVolumeChange(isStorable = this.application.config.storeUserVolume): void {
    const { state, toldState } = this;
    if (state.volume === toldState?.volume && state.muted === toldState.muted) return;
    this.toldState = state;
    const change = isStorable ? { ...state } : { ...state, unstorable: true };
    this.application.events.raiseApiEvent('onVolumeChange', change);
  }

  /** An element that owns the volume reports its changes itself, but not in these browsers while it is empty. */
  private isElementSilentAboutVolume(): boolean {
    return isBrisaBrowser() && !this.application.elements.mediaElement?.getSrc();
  }

  /** Once for this session and once for later ones. */
  private storeVolume(): void {
    const value = { volume: Math.floor(this.state.volume), muted: this.state.muted };
    setStoredValue(STORED_VOLUME, value);
    setStoredValue(STORED_VOLUME, value, THIRTY_DAYS);
  }

  /** `share`: of what the viewer has chosen, while the sound fades. */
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

  /** Not every element takes each value. */
  private noteApplied(element: MediaElement): void {
    this.appliedVolume = element.getVolume();
    this.appliedMute = element.isMuted();
  }

  /** Some videos may not be heard, and the host can black the player out. */
  applyMuteOverride(): void {
    const { config, elements, players } = this.application;
    if (players.getVideoData().isForcedMute || config.blackout) {
      elements.mediaElement?.startForcedMute();
    } else {
      elements.mediaElement?.stopForcedMute();
      this.setVolumeState(this.state);
    }
  }

  /** Takes over what happens to the element's own volume; null ends it. */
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

  /** The browser's controls and its floating window, for instance, know the element alone. So do ads, whose wishes end with them. */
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
