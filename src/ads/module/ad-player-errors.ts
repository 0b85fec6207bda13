/*
 * Keeps a text about the latest error that arose while the ad player was presenting, and on
 * request describes that player as it is now.
 */
import { PlayerTypes } from '../../base/values/player-numbers';
import type { ApplicationContext } from '../../player/app/application-context';
import type { PlayerStateChange } from '../../player/state/player-state';

/** Describes errors of the ad player for the toolkit's reports. */
export class AdPlayerErrors {
  private lastError = '';

  constructor(private readonly application: ApplicationContext) {}

  recordAdPlayerError({ state }: PlayerStateChange): void {
    // An error that arrives while another player presents leaves the stored text as it was.
    if (!state.isError() || !this.isAdPresenting()) return;
    this.lastError = `Error code: ${state.errorInfo?.errorCode ?? ''}; ${this.describeAdPlayer()}`;
  }

  getAdVideoErrorText(isDetailed?: boolean): string {
    if (!isDetailed) return this.lastError;
    return this.isAdPresenting() ? this.describeAdPlayer() : '';
  }

  private isAdPresenting(): boolean {
    return this.application.players.presentingPlayer?.playerType === PlayerTypes.Ad;
  }

  private describeAdPlayer(): string {
    const player = this.application.players.presentingPlayer;
    const element = player?.mediaElement;
    // Flags of 5 and no media element give "s:5; rs:; ec:".
    return `s:${player?.states.state.flags}; rs:${element?.getReadyState() ?? ''}; ec:${element?.getErrorCode() ?? ''}`;
  }
}
