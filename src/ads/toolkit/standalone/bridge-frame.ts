/*
 * Lets a toolkit that runs in an iframe control this page's ad display. Messages from the frame
 * arrive on a channel and become calls to the display's owner or to one of two players, or
 * replayed mouse and touch input. Events of the current player go back over the same channel. Both
 * directions depend on `player`, so a swap with the preload player has to move the event listeners
 * as well.
 */
import { Disposable } from '../../../base/events/disposable';
import type { Event } from '../../../base/events/event-dispatcher';
import { ListenerGroup } from '../../../base/events/listener-group';
import { toWebUrl } from '../../../base/net/safe-urls';
import { toolkitHost } from '../../../base/page/ad-server-settings';
import { serviceProtocol } from '../../../base/page/service-settings';
import { makeHexNonce } from '../../../base/values/nonces';
import { hasOwn } from '../../../base/values/own-properties';
import { getFrameAddresses } from '../../library/page-windows';
import { type AdVideoPlayer, type AdVideoPlayerEvent, forwardedMediaEvents } from '../display/ad-video-player';
import { SdkFrameChannel, type SdkFrameMessageEvent } from '../display/frame-channel';
import type { DisplayBridge, DisplayOwner, StandaloneDisplay } from '../display/standalone-display';
import { getDirectActivityMonitor } from '../tracking/direct-monitor';
import { ClickCapture } from '../ui/click-capture';
import { type MouseData, replayMouseEvent, replayTouchEvent, type TouchData } from './bridge-input';
import { parsePlaybackOptions } from './bridge-playback-options';
import { getPublisherTagProxy } from './publisher-tag-proxy';

const bridgeUrl = `${serviceProtocol}://${toolkitHost}/js/core/bridge0.0.0_en.html`;

/**
 * Values of type `never` fit every parameter, so commands can pass on fields without a cast. The
 * type says nothing about what a message really contains.
 */
type MessageData = Readonly<Record<string, never>>;
type PlayerCommands = Readonly<Record<string, (player: AdVideoPlayer, data: MessageData) => void>>;

/**
 * The preload player accepts just these commands. It can fetch a file, but a "play" message for it
 * is ignored until a swap makes it the current player.
 */
const loadCommands: PlayerCommands = {
  startTracking: (player) => player.startTracking(),
  stopTracking: (player) => player.stopTracking(),
  setPlaybackOptions: (player, data) => player.setPlaybackOptions(parsePlaybackOptions(data.playbackOptions)),
  load: (player, { mimeType, videoUrl }) => player.load(videoUrl, mimeType),
};

const playCommands: PlayerCommands = {
  ...loadCommands,
  exitFullscreen: (player) => player.leaveFullscreen(),
  play: (player) => player.play(),
  pause: (player) => player.pause(),
  setCurrentTime: (player, { currentTime }) => player.setCurrentTime(currentTime),
  setVolume: (player, { volume }) => player.setVolume(volume),
};

/** Events of the player that have another name in messages to the frame. */
const toldNames: Readonly<Partial<Record<string, string>>> = {
  beginFullscreen: 'fullscreen',
  endFullscreen: 'exitFullscreen',
  timeUpdate: 'timeupdate',
};

/**
 * Data sent along with an event, read from the player at the moment of the event. The keys are the
 * player's own event names, not the renamed ones. Events without an entry are sent without data.
 */
const toldData: Readonly<Partial<Record<string, (player: AdVideoPlayer) => object>>> = {
  pause: (player) => ({ ended: player.isEnded() }),
  timeUpdate: (player) => ({ currentTime: player.getCurrentTime(), duration: player.getDuration() }),
  volumeChange: (player) => ({ volume: player.getVolume() }),
  loadedmetadata: (player) => ({ duration: player.getDuration() }),
};

/**
 * An event of the player reaches the frame only if it is listed here. The same list serves to add
 * and to remove the listeners, so that a swap leaves none behind.
 */
const toldEvents: readonly (AdVideoPlayerEvent | (typeof forwardedMediaEvents)[number])[] = [
  ...['beginFullscreen', 'endFullscreen', 'click', 'end', 'error', 'loaded', 'mediaLoadTimeout', 'pause', 'play'],
  ...['skip', 'start', 'timeUpdate', 'volumeChange', ...forwardedMediaEvents],
] as AdVideoPlayerEvent[];

/** A hidden frame with a toolkit of its own, which shows its ads in this page's display. */
export class SdkBridgeFrame extends Disposable implements DisplayBridge {
  private readonly frame = document.createElement('iframe');
  private readonly channel: SdkFrameChannel;
  /**
   * `tellEvent` is handed over unbound, so it relies on this group to call it with the bridge as
   * `this`.
   */
  private readonly listeners = this.registerDisposable(new ListenerGroup(this));
  private clickCapture: ClickCapture | undefined;
  private player: AdVideoPlayer | undefined;
  private preloadPlayer: AdVideoPlayer | undefined;

  private readonly displayCommands: Readonly<Record<string, () => void>> = {
    showVideo: () => this.showVideo(),
    hide: () => this.hide(),
    // Does nothing for a display without a video player. Later requests keep the player that was
    // taken first.
    getPreloadDisplay: () => {
      if (this.player) this.preloadPlayer ??= this.display.preloadVideoPlayer;
    },
    swapVideoDisplays: () => this.swapVideoDisplays(),
  };

  constructor(
    container: HTMLElement,
    private readonly display: StandaloneDisplay,
    private readonly owner: DisplayOwner,
  ) {
    super();
    const { frame, listeners } = this;
    // The channel and the frame's address share this random name, which tells several bridges on
    // one page apart.
    const name = makeHexNonce();
    // Browsers don't load a frame whose address is that of a frame around it. A parameter makes the address different.
    const isNested = [...getFrameAddresses(), document.referrer].some((address) => address.startsWith(bridgeUrl));
    // The part after "#" wouldn't be enough to make a nested address different, because browsers
    // ignore it in that comparison. With the name "ab12", a nested frame gets "?f=ab12#ab12",
    // others just "#ab12".
    frame.src = toWebUrl(`${bridgeUrl}${isNested ? `?f=${name}` : ''}#${name}`);
    frame.allowFullscreen = true;
    frame.style.cssText = 'border:0; opacity:0; margin:0; padding:0; position:absolute;';
    // The frame lies below the videos, because a visible video must get the clicks.
    container.prepend(frame);

    this.channel = this.registerDisposable(new SdkFrameChannel(name, '*'));
    // Only messages from this frame are accepted.
    this.channel.targetWindow = frame.contentWindow!;
    listeners.listenOnce(frame, 'load', () => {
      // Sets the window again: if the container wasn't in the page before, the frame has a window only now.
      this.channel.targetWindow = frame.contentWindow!;
      this.channel.connect();
    });
    this.listenToFrame();
    this.takePlayer();
    getPublisherTagProxy();
    getDirectActivityMonitor().init(this.channel);
  }

  private listenToFrame(): void {
    const { channel, display, frame, listeners } = this;
    const listen = (name: string, handler: (type: string, data: MessageData) => void) =>
      listeners.listen(channel, name, ({ data, messageType }: SdkFrameMessageEvent) =>
        handler(messageType, data as MessageData),
      );
    listen('mouse', (type, data) => replayMouseEvent(frame, type, data as unknown as MouseData));
    listen('touch', (type, data) => replayTouchEvent(frame, type, data as unknown as TouchData));
    // Without a video player, the frame can only send input. This is decided once, in the
    // constructor.
    if (!display.videoPlayer) return;
    listen('displayContainer', (type) => {
      // Checks for own properties, because a name such as "toString" would otherwise find an
      // inherited function. Unknown names are ignored.
      if (hasOwn(this.displayCommands, type)) this.displayCommands[type]();
    });
    // Reads `this.player` for each message, so commands go to the new player after a swap.
    listen('videoDisplay', (type, data) => runCommand(playCommands, type, this.player, data));
    listen('preloadVideoDisplay', (type, data) => runCommand(loadCommands, type, this.preloadPlayer, data));
  }

  private takePlayer(): void {
    this.player = this.display.videoPlayer;
    if (this.player) this.listeners.listen(this.player, toldEvents, this.tellEvent);
  }

  /**
   * Looks up name and data by the player's event type: "timeUpdate" at 3 s of 15 is sent as
   * "timeupdate" with a `currentTime` of 3 and a `duration` of 15. The player is set here, because
   * `takePlayer` stores it before it listens.
   */
  private tellEvent({ type }: Event): void {
    this.channel.send('videoDisplay', toldNames[type] ?? type, toldData[type]?.(this.player!));
  }

  private showVideo(): void {
    if (!this.clickCapture) {
      this.clickCapture = this.registerDisposable(new ClickCapture());
      this.clickCapture.listen('click', () => this.channel.send('displayContainer', 'videoClick'));
    }
    // The owner may name another element than at the last call, so the capture is moved each time.
    // It is created once and kept until `hide`.
    this.clickCapture.detach();
    this.clickCapture.attach(this.owner.getClickElement() ?? undefined);
    this.owner.showVideoDisplay();
  }

  private hide(): void {
    this.clickCapture?.dispose();
    this.clickCapture = undefined;
    this.owner.hide();
  }

  /**
   * Makes the preloaded player the current one. Does nothing unless the frame has asked for the
   * preload player before. The listeners must leave the old player first: after the exchange,
   * `this.player` is replaced, and its events would be reported as those of the new one.
   */
  private swapVideoDisplays(): void {
    if (!this.player || !this.preloadPlayer) return;
    this.listeners.unlisten(this.player, toldEvents, this.tellEvent);
    this.display.swapVideoDisplays();
    this.takePlayer();
    this.preloadPlayer = this.display.preloadVideoPlayer;
  }

  /**
   * A size of -1 fills the container: 640 and -1 give a width of "640" and a height of "100%".
   */
  setSize(width: number, height: number): void {
    const write = (size: number) => (size === -1 ? '100%' : String(size));
    this.frame.width = write(width);
    this.frame.height = write(height);
  }

  /**
   * Removes the frame from the page. The players belong to the display and aren't disposed of
   * here.
   */
  protected override releaseResources(): void {
    super.releaseResources();
    this.frame.remove();
  }
}

function runCommand(commands: PlayerCommands, type: string, player: AdVideoPlayer | undefined, data: MessageData) {
  if (player && hasOwn(commands, type)) commands[type](player, data);
}
