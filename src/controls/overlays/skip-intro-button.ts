import { OneShotTimer } from '../../base/timing/timers';
import { PlayerTypes } from '../../base/values/player-numbers';
import type { PlayerModuleApi } from '../../player/api/module-api';
import { CueRange } from '../../player/cues/cue-range';
import { addPlayerCueRanges, removeCueRangeNamespace } from '../../player/modules/player-facade';
import { getLocalizedMessage } from '../../player/view/messages';
import { passFocusOn } from '../../ui/focus-passing';
import { PopupMenu } from '../popup-menu';

const FADE_MS = 100;
const OFFER_MS = 5000;
const NAMESPACE = 'intro';

/** Offers to skip the video's intro: when it begins, and whenever the controls appear during it. */
export class SkipIntroButton extends PopupMenu {
  private readonly hideTimer = this.registerDisposable(new OneShotTimer(this.withdraw, OFFER_MS, this));
  /** Start and end of the intro in seconds. NaN if the video has no intro. */
  private start = Number.NaN;
  private end = Number.NaN;

  constructor(api: PlayerModuleApi) {
    super(
      api,
      {
        tag: 'button',
        classes: ['zvp-skip-intro-button', 'zvp-popup', 'zvp-button'],
        children: [{ tag: 'div', class: 'zvp-skip-intro-button-text', text: getLocalizedMessage('ZVP_SKIP_INTRO') }],
      },
      FADE_MS,
    );
    this.listen('click', () => {
      api.seekTo(this.end);
      this.withdraw();
    });
    this.playerEvents.listen('videodatachange', (reason) => {
      if (reason === 'dataloaded') this.readIntro();
    });
    // Forgets the previous video's intro. Without this, a click would seek to the end of that intro until the new
    // video's data is loaded.
    this.playerEvents.listen('videoplayerreset', () => this.readIntro());
    this.playerEvents.listen('crn_intro', () => this.offer());
    this.playerEvents.listen('crx_intro', () => this.withdraw());
    this.playerEvents.listen('onShowControls', () => {
      const time = api.getCurrentTime();
      if (time > this.start && time < this.end) this.offer();
    });
    this.hide();
    this.readIntro();
  }

  /**
   * Reads when the intro of the main video begins and ends. Also runs when an ad begins or ends: adding the cue range
   * again makes the player report again that playback is inside the intro.
   */
  private readIntro(): void {
    this.withdraw();
    const { introStartMs = Number.NaN, introEndMs = Number.NaN } = this.api.getVideoData(PlayerTypes.Main) ?? {};
    removeCueRangeNamespace(this.api, NAMESPACE, PlayerTypes.Main);
    this.start = introStartMs / 1000;
    this.end = introEndMs / 1000;
    if (introStartMs < introEndMs) {
      const range = new CueRange(introStartMs, introEndMs, { namespace: NAMESPACE });
      addPlayerCueRanges(this.api, [range], PlayerTypes.Main);
    }
  }

  private offer(): void {
    // During an ad, the viewer can't seek, so the button doesn't appear.
    if (this.api.getPresentingPlayerType() === PlayerTypes.Ad) return;
    this.showAnchored(null);
    this.hideTimer.start();
  }

  private withdraw(): void {
    this.hideTimer.stop();
    passFocusOn(this.element);
    this.close();
  }
}
