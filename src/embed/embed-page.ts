import type { DisposableLike } from '../base/events/disposable';
import { SMALL_FILE_PATIENCE } from '../base/net/patience';
import {
  getConfigValue,
  getConfigValueOrUndefined,
  getExperimentFlag,
  getPlayerConfigValue,
  getScriptNonce,
  isPrivateEmbed,
} from '../base/page/config-registry';
import { callCore } from '../base/page/core-calls';
import { clearGuardedTimeout, setGuardedTimeout, type TimerHandle } from '../base/timing/timers';
import { continueEarlyRequest } from '../videodata/early-video-info';
import type { PlayerLaunchConfig } from '../videodata/launch-config';
import type { PlayerApi } from './embed-player-api';
import { PlayerApiRelay } from './player-api-relay';
import { completeArguments } from './player-arguments';
import { loadPlayer } from './player-loader';
import { PostApiPort } from './post-api';
import { PlayerApiBridge } from './post-api-bridge';
import { attachTwoStageToken } from './two-stage-tokens';
import { VisualElementHandlers } from './visual-element-handlers';

const playingState = 1;
/** If no picture shows, the reports' script loads this many milliseconds after the page has loaded. */
const PICTURE_PATIENCE = 5000;

const getLaunchConfig = (): Partial<PlayerLaunchConfig> => getPlayerConfigValue();

/** The page in the player's frame: one player, and its connections to the outside. */
export class EmbedPage {
  private api: PlayerApi | undefined;
  /** Everything that connects the player with the outside, in the order in which it is disposed of. */
  private connections: DisposableLike[] = [];

  /** `startPlayer` calls `start`, which creates the player: at once or, for instance, after an early picture. */
  constructor(private readonly startPlayer = (start: () => void) => start()) {}

  /** Starts the player with the page's settings. If called again, passes the current settings to the same player. */
  writeEmbed(): void {
    this.startPlayer(() => this.loadPlayer());
  }

  private loadPlayer(): void {
    const config = getLaunchConfig();
    config.args ??= {};
    completeArguments(config.args);
    if (config.args.ps === 'qmz') document.body.style.background = 'transparent';
    // Copies the arguments, because the nonce and the token that are added here are only for this video.
    const args = continueEarlyRequest({ ...config.args });
    if (args.autoplay) attachTwoStageToken(args);
    const api = loadPlayer(document.getElementById('player')!, { ...config, args });
    if (api === this.api) return;
    this.api = api;
    const logging = new VisualElementHandlers(api);
    this.connections = [...connectToParent(api), logging, afterFirstPicture(api, () => loadReports(config.assets?.js))];
  }

  unload(): void {
    const { api, connections } = this;
    this.api = undefined;
    this.connections = [];
    api?.sendAbandonmentPing?.();
    for (const connection of connections) connection.dispose();
    api?.destroy();
  }
}

/**
 * Loads the script that sends advertising ids and stored logs. Private pages send no ids, so they mostly don't need it.
 */
function loadReports(playerScript: string | undefined): void {
  if (!playerScript || (isPrivateEmbed() && !getExperimentFlag('retry_web_logging_batches'))) return;
  const folder = playerScript.replace(/[^/]*([?#].*)?$/, '');
  const prepare = (script: HTMLScriptElement) => {
    script.nonce = getScriptNonce();
  };
  callCore('insertScriptElement', `${folder}reports.js`, prepare, SMALL_FILE_PATIENCE);
}

/** Calls back after the first picture. If no video plays, calls back some seconds after the page has loaded. */
function afterFirstPicture(api: PlayerApi, callback: () => void): DisposableLike {
  let timer: TimerHandle | undefined;
  const startTimer = () => {
    timer = setGuardedTimeout(run, PICTURE_PATIENCE);
  };
  const listener = (state: number) => {
    if (state === playingState) run();
  };
  const dispose = () => {
    api.removeEventListener('onStateChange', listener);
    window.removeEventListener('load', startTimer);
    clearGuardedTimeout(timer);
  };
  const run = () => {
    dispose();
    callback();
  };
  api.addEventListener('onStateChange', listener);
  if (document.readyState === 'complete') startTimer();
  else window.addEventListener('load', startTimer);
  return { dispose };
}

/** Connects the player to the page around the frame, by one of two sets of messages. */
function connectToParent(api: PlayerApi): DisposableLike[] {
  if (getConfigValueOrUndefined('ENABLE_JS_API')) return [new PlayerApiRelay(api)];
  const id = getConfigValue<unknown>('POST_MESSAGE_ID', 'player');
  const origin = getConfigValueOrUndefined('POST_MESSAGE_ORIGIN');
  if (!getConfigValueOrUndefined('ENABLE_POST_API') || typeof id !== 'string' || typeof origin !== 'string') return [];
  const port = new PostApiPort(window.parent, id, origin);
  return [new PlayerApiBridge(api, port.channel), port];
}
