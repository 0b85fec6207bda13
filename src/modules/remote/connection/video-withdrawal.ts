import { Disposable } from '../../../base/events/disposable';
import { OneShotTimer } from '../../../base/timing/timers';
import type { DivanixChannel } from '../channel/divanix-channel';

/** Milliseconds in which a slow screen may still start the video. */
const PATIENCE = 20_000;

/** The running withdrawals, by the id of their screen. */
const withdrawals = new Map<string, VideoWithdrawal>();

/**
 * Stops a video on a screen that was asked to play it, but hadn't answered when the viewer returned to this device. The
 * channel stays open until then.
 */
export class VideoWithdrawal extends Disposable {
  private isStopping = false;

  /** `reason`: why the connection ends. The server is told. */
  constructor(screenId: string, channel: DivanixChannel, videoId: string, reason: number) {
    super();
    cancelWithdrawal(screenId);
    withdrawals.set(screenId, this);
    const onHide = () => this.dispose();
    window.addEventListener('pagehide', onHide);
    this.addDisposeCallback(() => {
      window.removeEventListener('pagehide', onHide);
      withdrawals.delete(screenId);
      channel.disconnect(reason);
      channel.dispose();
    });
    this.registerDisposable(new OneShotTimer(() => this.dispose(), PATIENCE)).start();
    for (const event of ['handlerError', 'handlerClosed'] as const) channel.subscribe(event, () => this.dispose());
    channel.subscribe('handlerMessage', ({ action, params }) => {
      // Another device controls the screen now, and may have chosen the same video.
      if (action === 'remoteConnected') this.dispose();
      if (action !== 'nowPlaying') return;
      if (params.videoId === videoId) {
        this.isStopping = true;
        channel.sendMessage('stopVideo');
      } else if (this.isStopping) {
        this.dispose();
      }
    });
  }
}

/** Called when the viewer chooses the screen again. */
export function cancelWithdrawal(screenId: string): void {
  withdrawals.get(screenId)?.dispose();
}
