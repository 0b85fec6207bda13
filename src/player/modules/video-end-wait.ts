import { Disposable } from '../../base/events/disposable';
import { AppStates } from '../../base/values/player-numbers';
import type { PlayerModuleApi } from '../api/module-api';
import { AFTER_MEDIA_END, CueRange } from '../cues/cue-range';
import { FirstPictureWait } from './first-picture';
import { PlayerListeners } from './player-listeners';

/** Time enough to fetch a script and what it shows. */
const LEAD_SECONDS = 30;

/**
 * Calls back when the end of the video is near. Whoever jumps there gets the picture first. A second screen that takes over
 * gets to its end without telling in time.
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
