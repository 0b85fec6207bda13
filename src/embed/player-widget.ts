import { rescueFrame } from './frame-rescue';
import { Widget, type WidgetKind } from './widget';
import { buildEmbedCode, buildPlayerParams } from './widget-frame';
import type { WidgetOptions } from './widget-host-config';
import {
  type ApiInfo,
  apiInfoDelivery,
  type FrameMessage,
  getValueKey,
  infoDelivery,
  initialDelivery,
  isLoadMethod,
  PlayerState,
  type PlayerValues,
} from './widget-messages';

const playerKind: WidgetKind = {
  name: 'player',
  defaults: { title: 'video player', videoId: '', width: 640, height: 360 },
  buildParams: buildPlayerParams,
  watchFrame: rescueFrame,
};

/** The estimated playback time may be this many seconds ahead of the frame's last report. */
const maxTimeAhead = 1;

type PlayerMethod = (...args: unknown[]) => unknown;

/**
 * The host page's object for a player. It gets the methods that the frame lists. Getters return the values that the
 * frame sent last, and all other calls are sent to the frame.
 */
export class Player extends Widget {
  private knownValues: PlayerValues = {};
  private apiInfo: ApiInfo = {};
  /** Whether the frame has already sent a message. */
  private hasAnswer = false;

  constructor(elementOrId: Element | string, options?: WidgetOptions) {
    if (!elementOrId) throw new Error('Zuvio player element ID required.');
    super(elementOrId, options, playerKind);
  }

  getVideoEmbedCode(): string {
    return buildEmbedCode(this.config);
  }

  /** Returns the names of the player's modules or, with `module`, the names of that module's options. */
  getOptions(module?: string): string[] {
    this.requestEvent('onApiChange');
    if (!module) return this.apiInfo.namespaces ?? [];
    return (this.getModuleInfo(module)?.options as string[] | undefined) ?? [];
  }

  getOption(module: string, option: string): unknown {
    this.requestEvent('onApiChange');
    return this.getModuleInfo(module)?.[option];
  }

  override handleMessage(message: Partial<FrameMessage>): void {
    const { event, info } = message;
    if (event === initialDelivery) this.handleInitialDelivery(info as PlayerValues);
    else if (event === infoDelivery) Object.assign(this.knownValues, info);
    else if (event === apiInfoDelivery) Object.assign(this.apiInfo, info);
    else super.handleMessage(message);
    this.hasAnswer = true;
  }

  private handleInitialDelivery(values: PlayerValues | null | undefined): void {
    this.forgetValues();
    for (const name of values?.apiInterface ?? []) this.addMethod(name);
    Object.assign(this.knownValues, values);
    // If the frame has sent a message before, it has probably loaded a new page, which doesn't know the earlier
    // requests.
    if (this.hasAnswer) this.repeatEventRequests();
  }

  private addMethod(name: string): void {
    if (!(name in this)) (this as unknown as Record<string, PlayerMethod>)[name] = this.createMethod(name);
  }

  private createMethod(name: string): PlayerMethod {
    if (name === 'getCurrentTime') return () => this.estimateCurrentTime();
    const key = getValueKey(name);
    if (key !== undefined) return () => this.knownValues[key];
    return (...args) => {
      if (isLoadMethod(name)) this.forgetValues();
      this.sendCommand(name, args);
      return this;
    };
  }

  private estimateCurrentTime(): number | undefined {
    const { knownValues } = this;
    const { currentTime, duration, playerState, playbackRate = 1, currentTimeLastUpdated_: reportedAt } = knownValues;
    if (currentTime === undefined || reportedAt === undefined || playerState !== PlayerState.PLAYING)
      return currentTime;
    const ahead = (Date.now() / 1000 - reportedAt) * playbackRate;
    return Math.min(currentTime + Math.min(Math.max(ahead, 0), maxTimeAhead), duration || Number.POSITIVE_INFINITY);
  }

  private getModuleInfo(module: string): Record<string, unknown> | undefined {
    return this.apiInfo[module] as Record<string, unknown> | undefined;
  }

  private forgetValues(): void {
    this.knownValues = {};
    this.apiInfo = {};
  }
}
