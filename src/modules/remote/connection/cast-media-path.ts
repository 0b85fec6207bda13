/*
 * Keeps a cast session and its current media, and uses them as a direct way to the screen's
 * player. Commands go out through the media or the session, and report by their return value
 * whether there was one to take them, so the caller can choose another way. In the other
 * direction, updates from the platform are written into the host's context, and the host then
 * publishes the change. Session and media end separately: losing the media still leaves the volume
 * usable.
 */
import type { CastError, PlatformMedia, PlatformSession } from '../cast/cast-platform';
import { getCastPlatform } from '../cast/cast-platform';
import { writeDebugLog } from '../client/debug-log';
import type { RemotePlayerContext } from './remote-player-context';

/** The object that holds the known state of the screen's player. */
export interface CastMediaHost {
  getContext(): RemotePlayerContext;
  setContext(context: RemotePlayerContext): void;
  publish(event: 'remotePlayerChange'): void;
}

export type MediaCommand = (media: PlatformMedia, onSuccess: () => void, onError: (error: CastError) => void) => void;

const log = (message: string) => writeDebugLog('CP', message);

/** Sends commands to the screen's player through the cast platform. This is faster than through the pairing server. */
export class CastMediaPath {
  private session: PlatformSession | null = null;
  private media: PlatformMedia | null = null;

  constructor(private readonly host: CastMediaHost) {}

  attachSession(session: PlatformSession): void {
    // Removes the listeners from the last session first. Otherwise its updates would still change
    // the context.
    this.detach();
    log(`Setting cast session: ${session.sessionId}`);
    this.session = session;
    session.addUpdateListener(this.onSessionUpdate);
    session.addMediaListener(this.attachMedia);
    // The listener hears only of media that is added later, so media that already plays is taken
    // from the list.
    if (session.media[0]) this.attachMedia(session.media[0]);
  }

  detach(): void {
    // The media goes first, which also takes its update listener away. Without a session or media,
    // nothing happens.
    this.attachMedia(null);
    this.session?.removeUpdateListener(this.onSessionUpdate);
    this.session?.removeMediaListener(this.attachMedia);
    this.session = null;
  }

  /**
   * Returns whether the platform has accepted the command. Calls `onFailure` if the command has failed and should be
   * sent in another way.
   */
  sendCommand(action: string, command: MediaCommand, onFailure: () => void): boolean {
    // Without media there is nothing to command. `onFailure` isn't called then, because the return
    // value already tells the caller.
    if (!this.media) return false;
    const onError = ({ code }: CastError) => {
      log(`Failed to ${action} with cast v2 channel. Error code: ${code}`);
      // After a timeout, the command isn't sent in another way, because it may still arrive.
      if (code !== getCastPlatform()?.ErrorCode.TIMEOUT) onFailure();
    };
    command(this.media, () => {}, onError);
    return true;
  }

  /** Sets the device's volume through the platform. Returns false if the platform can't do that. */
  setVolume(volume: number, muted: boolean): boolean {
    const { session } = this;
    if (!session) return false;
    const { values } = this.host.getContext();
    if (volume !== values.volume) {
      // Volumes here run from 0 to 100, but the platform's level from 0 to 1: 40.4 is rounded to
      // 40 and sent as 0.4.
      const level = Math.round(volume) / 100;
      session.setReceiverVolumeLevel(
        level,
        () => log(`set receiver volume: ${level}`),
        () => log('failed to set receiver volume.'),
      );
    }
    if (muted !== values.muted) {
      session.setReceiverMuted(
        muted,
        () => log(`set receiver muted: ${muted}`),
        () => log('failed to set receiver muted.'),
      );
    }
    // True means that the session has been asked, or that nothing had to change. The results only
    // go to the log.
    return true;
  }

  /**
   * An arrow function in a field, so that the same function can be added as a listener and removed
   * again.
   */
  private readonly attachMedia = (media: PlatformMedia | null): void => {
    if (!media && !this.media) return;
    log(`Cast media: ${Boolean(media)}`);
    this.media?.removeUpdateListener(this.onMediaUpdate);
    this.media = media;
    if (!media) return;
    media.addUpdateListener(this.onMediaUpdate);
    this.readMedia(media);
  };

  private readonly onMediaUpdate = (isAlive: boolean): void => {
    // The session stays attached, and may bring new media later.
    if (!isAlive) this.attachMedia(null);
    else if (this.media) this.readMedia(this.media);
  };

  private readMedia(media: PlatformMedia): void {
    const { contentId, customData } = media;
    if (contentId && customData) {
      const context = this.host.getContext();
      if (contentId !== context.values.videoId) log(`Cast changing video to: ${contentId}`);
      // The media tells no position in the queue, so the known index is kept.
      context.setVideo(contentId, context.values.index);
      context.setPlayback(customData.playerState, media.getEstimatedTime());
      this.host.setContext(context);
    } else {
      log('No cast media video. Ignoring state update.');
    }
    this.host.publish('remotePlayerChange');
  }

  private readonly onSessionUpdate = (isAlive: boolean): void => {
    if (!isAlive) {
      this.detach();
      return;
    }
    const reported = this.session?.receiver.volume;
    if (!reported) return;
    const volume = Math.round(100 * (reported.level ?? 0));
    const muted = Boolean(reported.muted);
    const context = this.host.getContext();
    // Without this check, an update that leaves the volume as it is would be published as a
    // change.
    if (volume === context.values.volume && muted === context.values.muted) return;
    log(`Cast volume update: ${reported.level}${muted ? ' muted' : ''}`);
    context.update({ volume, muted });
    this.host.setContext(context);
    this.host.publish('remotePlayerChange');
  };
}
