import {
  getModuleManager,
  getPlayerConfig,
  getPresentingPlayerState,
  toggleFullscreen,
  togglePlayback,
} from '../../player/modules/player-facade';
import { StateFlag } from '../../player/state/player-state';
import { getLocalizedMessage } from '../../player/view/messages';
import {
  makeClosedCaptioningIcon,
  makeForwardFiveSecondsIcon,
  makeForwardTenSecondsIcon,
  makeNextIcon,
  makePrevIcon,
  makeRewindFiveSecondsIcon,
  makeRewindTenSecondsIcon,
} from '../../ui/icons';
import type { UiTemplate } from '../../ui/ui-component';
import type { ControlsHost } from '../controls-host';
import { canToggleFullscreen } from '../link-clicks';
import { isKeyHeld, KeyCode, letterCode } from './key-codes';

export interface Shortcut {
  readonly keyCode: number;
  /** True if the shortcut needs the shift key, false if it works only without. If missing, both work. */
  readonly shift?: boolean;
  /** The shortcut's condition. While it is false, the key is left to the page. */
  readonly when?: (host: ControlsHost) => boolean;
  /** If true, a key that is held down acts only once. */
  readonly once?: boolean;
  /** Does the shortcut's work. Returns false if there was nothing to do: the page may then use the key. */
  readonly run: (host: ControlsHost) => unknown;
}

/** Runs the first shortcut that fits the key. Returns whether one did. */
export function runShortcut(
  shortcuts: readonly Shortcut[],
  keyCode: number,
  shift: boolean,
  host: ControlsHost,
): boolean {
  return shortcuts.some(
    (shortcut) =>
      shortcut.keyCode === keyCode &&
      (shortcut.shift ?? shift) === shift &&
      (!shortcut.when || shortcut.when(host)) &&
      ((shortcut.once && isKeyHeld()) || act(shortcut, host)),
  );
}

function act({ when, run }: Shortcut, host: ControlsHost): boolean {
  // Cancels a menu that is still loading: a viewer who seeks no longer waits for it, and it would take the next arrow
  // keys.
  if (when === isSeekable) host.menus.takeBack();
  return run(host) !== false;
}

const isUiEnabled = ({ api }: ControlsHost) => !getPlayerConfig(api).playbackUiDisabled;
const isSeekable = ({ api }: ControlsHost) => api.isSeekAllowed();
const hasPlaybackRates = ({ api }: ControlsHost) => getPlayerConfig(api).supportsPlaybackRate;
const hasCaptions = ({ api }: ControlsHost) =>
  getPlayerConfig(api).controlsMode !== '3' && getModuleManager(api).captions.areAvailable();

function playOrPause({ api, bezel }: ControlsHost): void {
  bezel.flashPlayPauseBezel(!getPresentingPlayerState(api).isEffectivelyPlaying());
  togglePlayback(api);
}

/** Makes a shortcut that seeks by this many seconds. At double speed, it seeks twice as far. */
const seekBy =
  (seconds: number, makeIcon: () => UiTemplate) =>
  ({ api, bezel }: ControlsHost) => {
    api.seekBy(seconds * api.getPlaybackRate());
    bezel.flashBezel(makeIcon());
  };

const seekToShare =
  (share: number) =>
  ({ api }: ControlsHost) => {
    const { seekableStart, seekableEnd } = api.getProgressState();
    api.seekTo(Number(seekableStart) + share * (Number(seekableEnd) - Number(seekableStart)));
  };

const stepFrame =
  (count: 1 | -1) =>
  ({ api }: ControlsHost) => {
    const video = api.getVideoData()?.videoFormat?.video;
    const isPaused = getPresentingPlayerState(api).hasStateFlag(StateFlag.Paused);
    if (video && isPaused) api.seekBy(count / (video.fps || 30));
  };

const changeVolume =
  (change: number) =>
  ({ api, bezel }: ControlsHost) => {
    const volume = Math.max(0, Math.min(100, api.getVolume() + change));
    bezel.flashVolumeBezel(volume, change < 0);
    api.setVolume(volume);
  };

function toggleMute({ api, bezel }: ControlsHost): void {
  if (api.isMuted()) {
    api.unMute();
    bezel.flashVolumeBezel(api.getVolume(), false);
  } else {
    api.mute();
    bezel.flashVolumeBezel(0, true);
  }
}

const changeSpeed =
  (step: 1 | -1) =>
  ({ api, bezel }: ControlsHost) => {
    const rates = api.getAvailablePlaybackRates();
    const index = rates.indexOf(api.getPlaybackRate());
    const rate = index < 0 ? undefined : rates[index + step];
    if (rate === undefined) return false;
    api.setPlaybackRate(rate, true);
    bezel.flashSpeedBezel(rate, step < 0);
    return true;
  };

function toggleCaptions({ api, bezel }: ControlsHost): void {
  const { captions } = getModuleManager(api);
  const key = captions.areOn() ? 'ZVP_SUBTITLES_OFF' : 'ZVP_SUBTITLES_ON';
  captions.toggle();
  bezel.flashBezel(makeClosedCaptioningIcon(), getLocalizedMessage(key));
}

/** Shortcuts for the ten digits: "3" seeks to three tenths of the video. */
const makeDigitKeys = (zero: KeyCode): Shortcut[] =>
  Array.from({ length: 10 }, (_, digit) => ({
    keyCode: zero + digit,
    when: isSeekable,
    run: seekToShare(digit / 10),
  }));

/** Shortcuts for keys that are pressed in the player. */
export const playerShortcuts: readonly Shortcut[] = [
  { keyCode: KeyCode.Space, once: true, when: isUiEnabled, run: playOrPause },
  { keyCode: KeyCode.Left, when: isSeekable, run: seekBy(-5, makeRewindFiveSecondsIcon) },
  { keyCode: KeyCode.Right, when: isSeekable, run: seekBy(5, makeForwardFiveSecondsIcon) },
  { keyCode: KeyCode.Up, run: changeVolume(5) },
  { keyCode: KeyCode.Down, run: changeVolume(-5) },
  { keyCode: KeyCode.Escape, run: (host) => host.closeTopmostOverlay() },
  { keyCode: KeyCode.Home, when: isSeekable, run: ({ api }) => api.seekTo(0) },
  { keyCode: KeyCode.End, when: isSeekable, run: ({ api }) => api.seekTo(Number.POSITIVE_INFINITY) },
  { keyCode: letterCode('C'), once: true, when: hasCaptions, run: toggleCaptions },
  ...makeDigitKeys(KeyCode.Digit0),
  ...makeDigitKeys(KeyCode.Numpad0),
];

/** Shortcuts that also work for keys that the host page passes on. */
export const pageShortcuts: readonly Shortcut[] = [
  {
    keyCode: letterCode('P'),
    once: true,
    shift: true,
    when: isUiEnabled,
    run({ api, bezel }) {
      api.previousVideo(true);
      bezel.flashBezel(makePrevIcon(), getLocalizedMessage('ZVP_PREVIOUS'));
    },
  },
  {
    keyCode: letterCode('N'),
    once: true,
    shift: true,
    when: isUiEnabled,
    run({ api, bezel }) {
      api.nextVideo(true);
      bezel.flashBezel(makeNextIcon(), getLocalizedMessage('ZVP_NEXT'));
    },
  },
  { keyCode: letterCode('J'), when: isSeekable, run: seekBy(-10, makeRewindTenSecondsIcon) },
  { keyCode: letterCode('L'), when: isSeekable, run: seekBy(10, makeForwardTenSecondsIcon) },
  { keyCode: letterCode('M'), once: true, run: toggleMute },
  { keyCode: letterCode('K'), once: true, when: isUiEnabled, run: playOrPause },
  { keyCode: KeyCode.Period, shift: true, when: hasPlaybackRates, run: changeSpeed(1) },
  { keyCode: KeyCode.Comma, shift: true, when: hasPlaybackRates, run: changeSpeed(-1) },
  { keyCode: KeyCode.Period, shift: false, when: isSeekable, run: stepFrame(1) },
  { keyCode: KeyCode.Comma, shift: false, when: isSeekable, run: stepFrame(-1) },
  {
    keyCode: letterCode('F'),
    once: true,
    when: ({ api }) => canToggleFullscreen(api),
    run: ({ api }) => toggleFullscreen(api),
  },
];
