import { Disposable } from '../../base/events/disposable';
import { AppStates } from '../../base/values/player-numbers';
import type { PlayerModuleApi } from '../api/module-api';
import { AFTER_MEDIA_END, CueRange } from '../cues/cue-range';
import { FirstPictureWait } from './first-picture';
import { PlayerListeners } from './player-listeners';

/** How many seconds before the end of the video this calls back: enough time to load a script and what it shows. */
const LEAD_SECONDS = 30;

/**
 * Calls back shortly before the end of the video. After a seek to that part, waits until the picture there is shown. If
 * a second screen plays, calls back at once, because that screen doesn't report the end in time.
 */
export class VideoEndWait extends Disposable {
  constructor(api: PlayerModuleApi, callback: () => void) {
    super();
    const { players, states } = api.application;
    const checkScreen = () => {
      if (states.appState === AppStates.Remote) callback();
    };
    this.registerDisposable(new PlayerListeners(api)).listen('appstatechange', checkScreen);
    checkScreen();
    const player = players.presentingPlayer ?? players.mainPlayer;
    const { cueRanges, videoData } = player;
    const end = videoData.endSeconds || videoData.lengthSeconds;
    const range = this.registerDisposable(new CueRange(Math.max(end - LEAD_SECONDS, 0) * 1000, AFTER_MEDIA_END));
    range.subscribe('onEnter', () => {
      if (!player.states.state.isAwaitingPicture()) callback();
      else this.registerDisposable(new FirstPictureWait(api, callback));
    });
    this.addDisposeCallback(() => cueRanges.removeCueRanges(range));
    cueRanges.addCueRanges([range]);
  }
}
