/*
 * Lets a player in another frame control a media element and hear its events, through a channel
 * bound to a random session id. Commands from that frame act on the current element, while events
 * go back as "notify" commands with a snapshot of the element's state. The set of requested event
 * types outlives the element, so the element can be exchanged while the channel and its peer stay
 * the same.
 */
import { Disposable } from '../../../base/events/disposable';
import { ListenerGroup } from '../../../base/events/listener-group';
import { adsSdkSession } from '../core/session';
import type { RemoteProxy } from '../display/standalone-display';
import { RemotePlayerChannel } from './remote-player-channel';

/** State of the media element, sent with each of its events. */
interface RemoteVideoState {
  readonly duration: number;
  readonly currentTime: number;
  readonly readyState: number;
  readonly errorCode?: number;
  readonly muted: boolean;
  readonly paused: boolean;
  readonly ended: boolean;
  readonly volume: number;
}

/** Lets the player in another frame use the toolkit's media element. */
export class RemoteVideoProxy extends Disposable implements RemoteProxy {
  private readonly sources = this.registerDisposable(new ListenerGroup(this));
  /**
   * Only types the other frame has asked for are reported. They are kept apart from the listeners,
   * which are lost when the element is replaced.
   */
  private readonly listenedTypes = new Set<string>();
  private readonly channel: RemotePlayerChannel;

  constructor(private element: HTMLVideoElement) {
    super();
    // Gives a whole number from 1 to 2,147,483,646: the product is rounded down to at most
    // 2,147,483,645 before 1 is added. The id is therefore never 0.
    const sessionId = Math.floor(2_147_483_646 * Math.random()) + 1;
    // The player in the other frame gets this id as an argument, and sends it with its messages.
    adsSdkSession.remoteVideoElement = sessionId;
    // The commands read `this.element` when they are called, so they reach the new element after
    // `setElement`.
    this.channel = this.registerDisposable(
      new RemotePlayerChannel(sessionId, {
        // `play()` may return a promise that is rejected, for example when the browser blocks
        // playback. The rejection is swallowed here and isn't passed to the other frame.
        play: () => void this.element.play()?.catch(() => {}),
        load: () => this.element.load(),
        pause: () => this.element.pause(),
        listen: (type: string) => this.listenTo(type),
        unlisten: (type: string) => {
          if (this.listenedTypes.delete(type)) this.sources.unlisten(this.element, type, this.notify);
        },
        setSource: (url: string) => {
          this.element.src = url;
        },
        setMuted: (isMuted: boolean) => {
          this.element.muted = isMuted;
        },
        setVolume: (volume: number) => {
          this.element.volume = volume;
        },
      }),
    );
  }

  private listenTo(type: string): void {
    if (this.listenedTypes.has(type)) return;
    this.listenedTypes.add(type);
    this.sources.listen(this.element, type, this.notify);
  }

  /** Replaces the media element. The other frame doesn't notice this. */
  setElement(element: HTMLVideoElement): void {
    // `sources` holds nothing but listeners of the media element, so all can be removed at once.
    // Afterwards the same types are attached to the new element.
    this.sources.removeAll();
    this.element = element;
    this.sources.listen(element, [...this.listenedTypes], this.notify);
  }

  private notify({ type }: Event): void {
    const { currentTime, duration, ended, error, muted, paused, readyState, volume } = this.element;
    // `errorCode` is left out entirely while the element has no error.
    const errorCode = error ? { errorCode: error.code } : {};
    const state: RemoteVideoState = { duration, currentTime, readyState, ...errorCode, muted, paused, ended, volume };
    // Before the other frame has connected, the channel queues these messages, so their state is
    // that of the moment of the event, not of the delivery.
    this.channel.sendCommand('notify', type, state);
  }
}
