/*
 * Translates the screen's messages into changes of the host's player context and events for its
 * listeners. `handle` looks up a handler by the action's name; the handler parses the texts in the
 * parameters, updates the context or the device list, and then publishes, so that listeners read
 * the new values. What was known before matters: a refused video and a running countdown change
 * how later reports are taken.
 */
import type { ChannelMessage, MessageParams } from '../channel/divanix-channel';
import { writeDebugLog } from '../client/debug-log';
import { RemoteDevice, SCREEN_TYPE } from './remote-device';
import { type RemotePlayerContext, RemotePlayerState } from './remote-player-context';

/** Events about changes on the screen, with their arguments. */
export type ScreenEvents = {
  /** The screen has another video or list. */
  remoteQueueChange: [];
  /** The state, time, volume or track of the screen's player has changed. */
  remotePlayerChange: [];
  previousNextChange: [];
  autoplayDismissed: [];
  autoplayUpNext: [videoId: string | undefined];
  autoplayModeChange: [mode: string];
  /** A countdown has started, after which the next video plays. */
  nowAutoplaying: [timeout: number];
  assistedSignInRequested: [authCode: string];
};

/** The object that gets the content of the messages. */
export interface ScreenMessageHost {
  readonly context: RemotePlayerContext;
  publish<T extends keyof ScreenEvents>(event: T, ...args: ScreenEvents[T]): void;
  handleScreenStatus(isPresent: boolean): void;
  handlePlaybackReport(isPlaying: boolean): void;
}

/**
 * Both give NaN for a missing or unreadable value, and the callers choose the fallback.
 * `toInteger` cuts off decimals: '41.7' gives 41.
 */
const toInteger = (text: unknown) => Number.parseInt(String(text), 10);
const toReal = (text: unknown) => Number.parseFloat(String(text));

const adStates: Record<string, RemotePlayerState> = {
  0: RemotePlayerState.AdEnded,
  1: RemotePlayerState.AdPlaying,
  2: RemotePlayerState.AdPaused,
};

/** Reads the screen's messages. Also knows which devices are in its session, and which video comes next. */
export class ScreenMessages {
  /** All devices in the screen's session. */
  devices: RemoteDevice[] = [];
  autoplayMode = 'UNSUPPORTED';
  autoplayVideoId = '';
  /**
   * Set by `nowAutoplaying`, and cleared when a new video is announced or the player reports that
   * it plays.
   */
  private isCountingDown = false;

  /**
   * The handlers read `this.host` when a message arrives, not while this map is built. Some
   * parameters are JSON texts within the message, so parsing them can throw out of `handle`. The
   * empty handler keeps `gracefulDisconnect` from being logged as unrecognized.
   */
  private readonly handlers = new Map<string, (params: MessageParams) => void>([
    ['divanixStatus', ({ devices }) => this.setDevices(JSON.parse(devices).map(toDevice))],
    ['divanixScreenDisconnected', () => this.setDevices(this.devices.filter(({ type }) => type !== SCREEN_TYPE))],
    ['remoteConnected', ({ device }) => this.addDevice(toDevice(JSON.parse(device)))],
    ['remoteDisconnected', ({ device }) => this.removeDevice(toDevice(JSON.parse(device)))],
    ['gracefulDisconnect', () => {}],
    ['playlistModified', (params) => this.updateQueue(params)],
    ['nowPlaying', (params) => this.startVideo(params)],
    ['onStateChange', (params) => this.updateState(params)],
    ['onAdStateChange', (params) => this.updateAdState(params)],
    ['onVolumeChanged', (params) => this.updateVolume(params)],
    ['onSubtitlesTrackChanged', (params) => this.updateCaptions(params)],
    ['onHasPreviousNextChanged', (params) => this.updateNeighbours(params)],
    ['nowAutoplaying', (params) => this.startCountdown(params)],
    ['autoplayDismissed', () => this.host.publish('autoplayDismissed')],
    ['autoplayUpNext', (params) => this.announceNext(params)],
    ['onAutoplayModeChanged', (params) => this.updateAutoplayMode(params)],
    ['requestAssistedSignIn', ({ authCode }) => this.host.publish('assistedSignInRequested', authCode)],
  ]);

  constructor(private readonly host: ScreenMessageHost) {}

  /** Takes over what a message reports. Throws an error if the message is damaged. */
  handle({ action, params }: ChannelMessage): void {
    const text = Object.keys(params).length ? `, params=${describeParams(params)}` : ' {}';
    // Logged before the handler runs, so a message on which the handler throws still shows up in
    // the log.
    writeDebugLog('conn', `Received: action=${action}${text}`);
    const handler = this.handlers.get(action);
    if (handler) handler(params);
    else writeDebugLog('conn', `Unrecognized action: ${action}`);
  }

  /**
   * Replaces the whole list and tells the host whether a screen is in it. Single devices that join
   * or leave change the list without such a report.
   */
  private setDevices(devices: RemoteDevice[]): void {
    this.devices = devices;
    this.host.handleScreenStatus(devices.some(({ type }) => type === SCREEN_TYPE));
  }

  private addDevice(device: RemoteDevice): void {
    // If the id is already known, the earlier entry stays as it is.
    if (!this.devices.some(({ id }) => id === device.id)) this.devices.push(device);
  }

  private removeDevice(device: RemoteDevice): void {
    this.devices = this.devices.filter(({ id }) => id !== device.id);
  }

  private startVideo(params: MessageParams): void {
    // Must come before `updateState`, which would otherwise see the countdown and publish
    // `autoplayDismissed` a second time.
    this.isCountingDown = false;
    // The queue goes first because a different video id clears the playback fields, which would
    // wipe the state and times set by `updateState`. It also ends a refusal that belonged to the
    // previous video.
    this.updateQueue(params);
    this.updateState(params);
    this.host.publish('autoplayDismissed');
  }

  private updateQueue(params: MessageParams): void {
    const { context } = this.host;
    const index = toInteger(params.currentIndex);
    // A message without a list id keeps the known list, whereas a missing video id below empties
    // the video.
    if (params.listId) context.update({ listId: params.listId });
    // The index is tested for NaN and not for being falsy, because 0 is the first position in the
    // list.
    context.setVideo(params.videoId || params.video_id || '', Number.isNaN(index) ? undefined : index);
    this.host.publish('remoteQueueChange');
  }

  private updateState(params: MessageParams): void {
    const { context } = this.host;
    // A missing time must become undefined and not 0, since the context takes a video as live as
    // soon as this field is defined.
    const liveIngestionTime = toReal(params.liveIngestionTime);
    const time = toInteger(params.currentTime || params.current_time) || 0;
    // The state is read before `setPlayback` overwrites it, because the reading depends on whether
    // the video was refused.
    context.setPlayback(this.readState(params.state), time);
    // Each report replaces all of these fields, so one that is missing goes back to 0 or undefined
    // instead of keeping its old value.
    context.update({
      loadedTime: toReal(params.loadedTime) || 0,
      duration: toReal(params.duration) || 0,
      liveIngestionTime: Number.isNaN(liveIngestionTime) ? undefined : liveIngestionTime,
      seekableStart: toReal(params.seekableStartTime) || 0,
      seekableEnd: toReal(params.seekableEndTime) || 0,
    });
    this.host.handlePlaybackReport(context.isPlaying());
    this.host.publish('remotePlayerChange');
    // The countdown to the next video ends when a video plays again. Screens don't report that.
    if (this.isCountingDown && context.isPlaying()) {
      this.isCountingDown = false;
      this.host.publish('autoplayDismissed');
    }
  }

  /**
   * Reads the state of the screen's player. After refusing a video, screens report "unstarted", but the state stays
   * "refused".
   */
  private readState(text: string): number {
    const state = toInteger(text);
    // A missing state counts as unstarted. With -1 after -1000 the result is -1000, while 1 is
    // returned as it is and ends the refusal.
    const isUnstarted = Number.isNaN(state) || state === RemotePlayerState.Unstarted;
    if (!isUnstarted) return state;
    return this.isRefused() ? RemotePlayerState.Refused : RemotePlayerState.Unstarted;
  }

  private isRefused(): boolean {
    return this.host.context.values.playerState === RemotePlayerState.Refused;
  }

  private updateAdState({ adState, currentTime }: MessageParams): void {
    // An ad report would overwrite the refused state, and a later "unstarted" would then no longer
    // be recognized as part of the refusal.
    if (this.isRefused()) return;
    const { context } = this.host;
    // The time is the ad's own; the context keeps the video's position as the return time. State 1
    // becomes `AdPlaying`, and one that is not in the table becomes `AdOther`.
    context.setPlayback(adStates[toInteger(adState)] ?? RemotePlayerState.AdOther, toInteger(currentTime) || 0);
    this.host.publish('remotePlayerChange');
  }

  private updateVolume({ volume, muted }: MessageParams): void {
    const level = toInteger(volume);
    // NaN and negative levels fail the comparison, and spreading false adds nothing, so the known
    // volume stays. The muted flag is replaced in any case.
    this.host.context.update({ muted: muted === 'true', ...(level >= 0 && { volume: level }) });
    this.host.publish('remotePlayerChange');
  }

  private updateCaptions({ videoId, ...trackData }: MessageParams): void {
    const { context } = this.host;
    // A late report about another video must not change the current track.
    if (videoId !== context.values.videoId) return;
    // With nothing besides the video id, the message means that no track is shown.
    context.update({ trackData: Object.keys(trackData).length ? trackData : null });
    this.host.publish('remotePlayerChange');
  }

  private updateNeighbours({ hasPrevious, hasNext }: MessageParams): void {
    this.host.context.update({ hasPrevious: hasPrevious === 'true', hasNext: hasNext === 'true' });
    this.host.publish('previousNextChange');
  }

  private startCountdown({ videoId, timeout }: MessageParams): void {
    // Kept after the countdown ends, until another message names a next video.
    this.autoplayVideoId = videoId || '';
    this.isCountingDown = true;
    this.host.publish('nowAutoplaying', toInteger(timeout));
  }

  private announceNext({ videoId }: MessageParams): void {
    this.autoplayVideoId = videoId || '';
    // Listeners get undefined if there is no next video, while the field holds an empty text.
    this.host.publish('autoplayUpNext', videoId || undefined);
  }

  private updateAutoplayMode({ autoplayMode }: MessageParams): void {
    this.autoplayMode = autoplayMode;
    this.host.publish('autoplayModeChange', autoplayMode);
    // Comes after the mode event, so listeners already know the new mode when they drop the
    // announcement.
    if (autoplayMode === 'DISABLED') this.host.publish('autoplayDismissed');
  }
}

const toDevice = (record: ConstructorParameters<typeof RemoteDevice>[0]) => new RemoteDevice(record);

const secretFields = ['localChannelEncryptionKey', 'authCode'];

/**
 * Describes a message's parameters for the log, which others can read. Leaves out sign-in codes and encryption keys,
 * also in values that are JSON texts themselves, such as `device`.
 */
function describeParams(params: unknown): string {
  return JSON.stringify(params, (key, value) => {
    // Returning undefined makes `JSON.stringify` leave out the key together with its value.
    if (secretFields.includes(key)) return undefined;
    // A field name inside a text suggests nested JSON, which is parsed and described in the same
    // way. A `device` of '{"id":"a","authCode":"b"}' is logged as the text '{"id":"a"}'.
    const mayHoldSecret = typeof value === 'string' && secretFields.some((field) => value.includes(field));
    return mayHoldSecret ? describeParams(JSON.parse(value)) : value;
  });
}
