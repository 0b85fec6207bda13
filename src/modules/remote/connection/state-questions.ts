import { Disposable } from '../../../base/events/disposable';
import { OneShotTimer } from '../../../base/timing/timers';
import type { DivanixChannel } from '../channel/divanix-channel';
import type { RemotePlayerContext } from './remote-player-context';

/** Milliseconds after which a screen that doesn't report its state is asked again. */
const ANSWER_PATIENCE = 5000;

/** Asks a playing screen for its state now and then, in case a report was lost. */
export class StateQuestions extends Disposable {
  /** How often the screen was asked for its state since it last reported it. */
  private count = 0;
  private readonly timer = this.registerDisposable(new OneShotTimer(() => this.ask(), 20_000));

  constructor(
    private readonly channel: DivanixChannel,
    private readonly context: RemotePlayerContext,
    private readonly queryState: () => void,
  ) {
    super();
  }

  /** Called when the screen reports its state. */
  onReport(isPlaying: boolean): void {
    this.count = 0;
    if (isPlaying) this.timer.start();
    else this.timer.stop();
  }

  private ask(): void {
    const { channel, context } = this;
    // Questions that didn't reach the server don't count.
    if (!channel.hasDelivered()) this.count = 0;
    // A screen that ignores two questions was unplugged. Where it had stopped is unknown, but not before its last report.
    if (this.count === 2) context.update({ returnTime: context.getKeptTime() ?? context.values.playerTime });
    this.count++;
    this.queryState();
    if (channel.isOpen()) this.timer.start(this.count > 2 ? undefined : ANSWER_PATIENCE);
  }
}
