import { escapeHtml } from '../base/dom/html-text';
import { toWebUrl } from '../base/net/safe-urls';
import type { WidgetHostConfig } from './widget-host-config';

/** Query parameters of the embed page's address, in their order. */
export type EmbedParams = Record<string, unknown>;

export const maxReferrerLength = 256;
export const framePermissions = 'autoplay; encrypted-media';

export function supportsMessaging(): boolean {
  return Boolean(window.postMessage);
}

/** Creates a frame with the embed page. It gets the placeholder's id, class and other attributes. */
export function createWidgetFrame(
  placeholder: Element,
  config: WidgetHostConfig,
  params: EmbedParams,
): HTMLIFrameElement {
  const frame = document.createElement('iframe');
  for (const attribute of placeholder.attributes) {
    // Copies the attribute as a node: `setAttribute` refuses names such as "@click", which are allowed in HTML.
    if (attribute.value && attribute.value !== 'null') frame.setAttributeNode(attribute.cloneNode() as Attr);
  }
  frame.setAttribute('frameBorder', '0');
  frame.setAttribute('allowfullscreen', '1');
  frame.setAttribute('allow', framePermissions);
  frame.setAttribute('title', `Zuvio ${config.getOption('title')}`);
  for (const name of ['width', 'height'] as const) {
    const size = config.getOption(name);
    if (size) frame.setAttribute(name, String(size));
  }
  frame.src = toWebUrl(`${getEmbedUrl(config)}?${serializeParams(params)}`);
  return frame;
}

export function buildPlayerParams(config: WidgetHostConfig): EmbedParams {
  const params: EmbedParams = { ...config.getOption('playerVars') };
  if (window.parent !== window && document.referrer) {
    params.widget_referrer = document.referrer.slice(0, maxReferrerLength);
  }
  const embedConfig = config.getOption('embedConfig');
  if (embedConfig) params.embed_config = toJsonText(embedConfig);
  return params;
}

function toJsonText(value: object | string): object | string {
  if (typeof value === 'string') return value;
  try {
    return JSON.stringify(value);
  } catch (error) {
    console.error('Invalid embed config JSON', String(error));
    return value;
  }
}

export function buildThumbnailParams(config: WidgetHostConfig): EmbedParams {
  return {
    player: 0,
    thumb_width: config.getOption('thumbWidth'),
    thumb_height: config.getOption('thumbHeight'),
    thumb_align: config.getOption('thumbAlign'),
  };
}

/**
 * Returns the origin by which the frame identifies this page. For a page from `srcdoc`, that is the origin of the page
 * around it. Returns undefined for a file.
 */
export function getPageOrigin(): string | undefined {
  if (location.host) return `${location.protocol}//${location.host}`;
  return /^http/.test(window.origin) ? window.origin : undefined;
}

/** Returns the parameters that the embed page needs to exchange messages with this page. */
export function buildMessagingParams(widgetId: number): EmbedParams {
  const pageQuery = new URLSearchParams(location.search);
  return {
    enablejsapi: supportsMessaging() ? 1 : 0,
    origin: getPageOrigin(),
    widgetid: widgetId,
    debugjs: pageQuery.get('debugjs'),
    debugcss: pageQuery.get('debugcss'),
  };
}

/**
 * Returns the parameters as a query. 0 and false are written as values: other functions for addresses write only the
 * name of such a parameter.
 */
function serializeParams(params: EmbedParams): string {
  const pairs: string[] = [];
  for (const key of Object.keys(params)) {
    const value = params[key];
    for (const item of Array.isArray(value) ? value : [value]) {
      if (item === undefined || item === null) continue;
      const name = encodeURIComponent(key);
      pairs.push(item === '' ? name : `${name}=${encodeURIComponent(String(item))}`);
    }
  }
  return pairs.join('&');
}

/**
 * Returns the embed page's address. The video's id is encoded, because the host page chooses it: it could lead to
 * another page of the service.
 */
function getEmbedUrl(config: WidgetHostConfig): string {
  return `${config.getOption('host')}/embed/${encodeURIComponent(config.getOption('videoId') ?? '')}`;
}

/** Returns markup with which another page can show the same video. */
export function buildEmbedCode(config: WidgetHostConfig): string {
  const [width, height] = [config.getOption('width'), config.getOption('height')].map((size) =>
    Number.parseInt(String(size), 10),
  );
  const source = escapeHtml(getEmbedUrl(config));
  return (
    `<iframe width="${width}" height="${height}" src="${source}" frameborder="0" ` +
    `allow="${framePermissions}" allowfullscreen></iframe>`
  );
}
