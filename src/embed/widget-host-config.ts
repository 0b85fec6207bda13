import { joinUrl, splitUrl } from '../base/net/url-parts';
import { getPageGlobal } from '../base/page/page-globals';
import { mainWebHost, serviceProtocol } from '../base/page/service-settings';

/** Id of the script element with the scripting interface. `player_api.js` sets it. */
export const interfaceScriptId = 'www-widgetapi-script';

/** A function, or the name of a global function of the page. */
// biome-ignore lint/suspicious/noExplicitAny: pages write these functions, with whatever event type they like.
export type WidgetListener = ((event: any) => unknown) | string;

export interface WidgetOptions {
  title?: string;
  videoId?: string;
  width?: number | string;
  height?: number | string;
  /** Scheme and host of the embed page. */
  host?: string;
  playerVars?: Record<string, unknown>;
  embedConfig?: object | string;
  events?: Record<string, WidgetListener>;
  thumbWidth?: number | string;
  thumbHeight?: number | string;
  thumbAlign?: string;
}

/** A widget's options, and whether its frame uses https. */
export class WidgetHostConfig {
  /** Whether the frame's page is loaded by https, even if its address begins with "http:". */
  isSecure: boolean;

  constructor(private readonly options: WidgetOptions) {
    const script = document.getElementById(interfaceScriptId) as HTMLScriptElement | null;
    this.isSecure = location.protocol === 'https:' || /^https:/.test(script?.src ?? '');
    if (!this.isSecure) return;
    for (const record of [options, getPageDefaults()]) {
      if (record?.host) record.host = record.host.replace('http://', 'https://');
    }
  }

  /** Returns the widget's own option. If it isn't set, returns the page's default for all widgets. */
  getOption<Name extends keyof WidgetOptions>(name: Name): WidgetOptions[Name] {
    return this.options[name] ?? getPageDefaults()?.[name] ?? undefined;
  }

  isFrameOrigin(origin: string): boolean {
    const host = this.getOption('host')!;
    return origin === host || origin === toSecure(host);
  }

  /** Returns the origin for messages to a frame that has answered. */
  getTargetOrigin(frameUrl: string): string {
    const origin = getOrigin(frameUrl);
    return this.isSecure ? toSecure(origin) : origin;
  }
}

/** Returns scheme and host of a frame's address. If there is no address yet, returns those of the service. */
export function getDefaultHost(element: Element): string {
  const hasAddress = element instanceof HTMLIFrameElement && /^(?!about:)./.test(element.src);
  return hasAddress ? getOrigin(element.src) : `${serviceProtocol}://${mainWebHost}`;
}

function getPageDefaults(): WidgetOptions | undefined {
  return getPageGlobal<WidgetOptions>('ZVConfig');
}

function getOrigin(url: string): string {
  return joinUrl({ ...splitUrl(url), path: '', query: undefined, fragment: undefined });
}

function toSecure(origin: string): string {
  return origin.replace(/^http:/, 'https:');
}
