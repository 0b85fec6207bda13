import { Disposable } from '../../base/events/disposable';
import { Debouncer } from '../../base/timing/call-limits';
import { PlayerTypes } from '../../base/values/player-numbers';
import type { PlayerModuleApi } from '../../player/api/module-api';
import { PlayerListeners } from '../../player/modules/player-listeners';
import { ProxyState } from './connection/divanix-connection';
import type { RemoteTrackData } from './connection/remote-player-context';
import type { CaptionChoice, RemotePlayerProxy } from './connection/remote-player-proxy';

const comparedFields = ['trackName', 'languageCode', 'languageName', 'format', 'kind'] as const;

const isEmpty = (record: unknown) => !record || Object.keys(record).length === 0;

/** Keeps the captions on the screen and in the player's menu the same, whichever side they are chosen on. */
export class RemoteCaptions extends Disposable {
  /** The last track that was the same on both sides; undefined before that. */
  private trackData: RemoteTrackData | null | undefined;
  /** Whether the player's list of tracks is loading. When it has loaded, the screen's track is chosen in it. */
  private isLoading = false;
  private readonly changes = this.registerDisposable(
    new Debouncer((track: CaptionChoice | null) => this.sendTrack(track), 0),
  );

  constructor(
    private readonly api: PlayerModuleApi,
    private readonly proxy: RemotePlayerProxy,
    private readonly isMainVideoRemote: () => boolean,
  ) {
    super();
    const playerEvents = this.registerDisposable(new PlayerListeners(api));
    playerEvents.listen('captionschanged', (track) => this.changes.fire(isEmpty(track) ? null : track!));
    playerEvents.listen('captionssettingschanged', () => this.sendShownTrack());
    playerEvents.listen('onCaptionsTrackListChanged', () => this.onTrackList());
    this.sendShownTrack();
  }

  private getShownTrack(): CaptionChoice | null {
    const track = this.api.getOption('captions', 'track');
    return isEmpty(track) ? null : (track as CaptionChoice);
  }

  /** Sends the track together with the look that the viewer has chosen. */
  private sendShownTrack(): void {
    const track = this.getShownTrack();
    if (track) this.sendTrack(track);
  }

  private sendTrack(track: CaptionChoice | null): void {
    const { api, proxy } = this;
    if (this.isLoading || !this.isMainVideoRemote()) return;
    if (proxy.state === ProxyState.Reconnecting) {
      // Drops the viewer's choice, because the connection is interrupted. When it is back, the player takes over the
      // screen's track.
      this.trackData = undefined;
      return;
    }
    const style = api.getSubtitlesUserSettings();
    proxy.setSubtitlesTrack(api.getVideoData(PlayerTypes.Main)?.videoId ?? '', track && { style, ...track });
    this.trackData = proxy.getContext().values.trackData;
  }

  /** Takes over the track that the screen shows now. */
  follow(trackData: RemoteTrackData | null): void {
    if (this.trackData !== undefined && isSameTrack(trackData, this.trackData)) return;
    this.trackData = trackData;
    this.applyTrack(trackData);
  }

  private applyTrack(trackData: RemoteTrackData | null): void {
    const { api } = this;
    if (!trackData) {
      // Switches captions off only if they are on: doing it again would count as the viewer's choice.
      if (this.getShownTrack()) api.setOption('captions', 'track', {});
      return;
    }
    const tracks = api.getOption('captions', 'tracklist', { includeAsr: true });
    this.isLoading = isEmpty(tracks);
    if (this.isLoading) api.loadModule('captions');
    else api.setOption('captions', 'track', { ...trackData, name: trackData.trackName });
  }

  private onTrackList(): void {
    if (this.isLoading && this.trackData) this.applyTrack(this.trackData);
    this.isLoading = false;
  }
}

function isSameTrack(a: RemoteTrackData | null, b: RemoteTrackData | null): boolean {
  return a && b ? comparedFields.every((field) => (a[field] ?? '') === (b[field] ?? '')) : a === b;
}
