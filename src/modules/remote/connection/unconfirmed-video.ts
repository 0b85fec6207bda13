import { Disposable } from '../../../base/events/disposable';
import { OneShotTimer } from '../../../base/timing/timers';
import type { ChannelMessage } from '../channel/divanix-channel';
import { type RemotePlayerContext, RemotePlayerState } from './remote-player-context';

/** The video that the screen was sent, until the screen confirms it. */
export class UnconfirmedVideo extends Disposable {
  /** Id of a video that was chosen on this page. Empty if the page has stopped the video. */
  id: string | null = null;
  /** Id of the video with which the screen was chosen, until the screen answers. */
  launchId = '';
  /** Whether the screen was sent a video, and has only repeated the end of the last one since. */
  private isStartAwaited = false;
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.stopExpecting(), 5000));

  /** Calls `queryState` if the screen keeps to another video. */
  constructor(
    private readonly context: RemotePlayerContext,
    private readonly queryState: () => void,
  ) {
    super();
  }

  expect(id: string | null): void {
    this.id = id;
    this.timer.start();
  }

  private stopExpecting(): void {
    const { id } = this;
    this.id = null;
    if (id !== null && id !== this.context.values.videoId) this.queryState();
  }

  /** Called before a command is sent. */
  onCommand(command: string): void {
    if (command === 'setPlaylist') this.isStartAwaited = true;
    // The page has stopped the video while the connection was interrupted: the screen still reports it once.
    if (command === 'stopVideo' && !this.context.values.videoId) this.expect('');
    else if (this.id === '') this.id = null;
  }

  /** Called with each message of the screen. Returns false if the message is still about the video before. */
  onMessage({ action, params }: ChannelMessage): boolean {
    // The screen has confirmed the video that was chosen here. If it reports another one later, that is its own choice.
    if (action === 'nowPlaying' && (params.videoId ?? '') === this.id) this.id = null;
    const isEnd = Number(params.state) === RemotePlayerState.Ended;
    // Some screens report an end twice. By then, the page may have sent the next video.
    if (isEnd && action === 'onStateChange' && this.isStartAwaited) return false;
    if (params.state && !isEnd) this.isStartAwaited = false;
    return true;
  }
}
