import { Disposable } from '../../base/events/disposable';
import type { MediaTime } from '../../media/time-lines';
import type { PlayerModuleApi } from '../../player/api/module-api';
import { getPlayerConfig, getPresentingPlayerState, isPlaylistPlayback } from '../../player/modules/player-facade';
import { PlayerListeners } from '../../player/modules/player-listeners';

const SEEK_SECONDS = 5;

/** Lets the media keys, the lock screen and the notifications of the system control the player and show its video. */
export class MediaSessionBridge extends Disposable {
  private readonly playerEvents: PlayerListeners;
  private readonly handledActions = new Set<MediaSessionAction>();
  private hasListActions = false;
  /** The metadata that the session shows, as JSON. */
  private description = '';

  constructor(
    private readonly api: PlayerModuleApi,
    private readonly session: MediaSession,
  ) {
    super();
    this.playerEvents = this.registerDisposable(new PlayerListeners(api));
    this.setMediaSessionAction('play', () => api.playVideo());
    this.setMediaSessionAction('pause', () => api.pauseVideo());
    this.setMediaSessionAction('seekbackward', () => api.seekBy(-SEEK_SECONDS * api.getPlaybackRate()));
    this.setMediaSessionAction('seekforward', () => api.seekBy(SEEK_SECONDS * api.getPlaybackRate()));
    this.setMediaSessionAction('seekto', ({ seekTime }) => this.seekMedia(seekTime!));
    this.playerEvents.listen('videodatachange', () => this.updateMetadata());
    this.playerEvents.listen('presentingplayerstatechange', () => this.updatePlaybackState());
    this.updateMetadata();
  }

  /**
   * Seeks to this time of the media, as the progress bar of a picture-in-picture window does. Without this method,
   * browsers would move the media element by themselves, also to the end of an ad.
   */
  private seekMedia(time: MediaTime): void {
    const { presentingPlayer } = this.api.application.players;
    if (presentingPlayer) this.api.seekTo(presentingPlayer.seeking.toPlayerTime(time), true);
  }

  private setMediaSessionAction(action: MediaSessionAction, handler: MediaSessionActionHandler | null): void {
    try {
      this.session.setActionHandler(action, handler);
      this.handledActions.add(action);
    } catch {
      // Some browsers don't know every action. The session works without it.
    }
  }

  private updatePlaybackState(): void {
    const state = getPresentingPlayerState(this.api);
    if (state.isError()) this.session.playbackState = 'none';
    else this.session.playbackState = state.isEffectivelyPlaying() ? 'playing' : 'paused';
  }

  private updateMetadata(): void {
    this.updatePlaybackState();
    const videoData = this.api.getVideoData();
    const picture = videoData?.getThumbnailUrlByName(getPlayerConfig(this.api), 'mqdefault.jpg');
    const metadata: MediaMetadataInit = {
      title: videoData?.title,
      artist: videoData?.author,
      artwork: picture ? [{ src: picture, sizes: '320x180' }] : [],
    };
    // Sets the metadata only if they have changed, because browsers fetch the picture each time.
    const description = JSON.stringify(metadata);
    if (description !== this.description) this.session.metadata = new MediaMetadata(metadata);
    this.description = description;
    this.updateListActions();
  }

  private updateListActions(): void {
    const isList = isPlaylistPlayback(this.api);
    if (isList === this.hasListActions) return;
    this.hasListActions = isList;
    this.setMediaSessionAction('nexttrack', isList ? () => this.api.nextVideo(true) : null);
    this.setMediaSessionAction('previoustrack', isList ? () => this.api.previousVideo(true) : null);
  }

  protected override releaseResources(): void {
    this.session.playbackState = 'none';
    this.session.metadata = null;
    for (const action of this.handledActions) this.setMediaSessionAction(action, null);
    super.releaseResources();
  }
}

/** Returns the browser's media session. Returns null if there is none, or if the host page already uses it. */
export function findFreeMediaSession(): MediaSession | null {
  const session = navigator.mediaSession as MediaSession | undefined;
  return session?.setActionHandler && !session.metadata ? session : null;
}
