import type { UiChild, UiTemplate } from '../../../ui/ui-component';
import { sanitizeTemplateUrl } from '../core/templates';
import { describeSize } from '../model/resource-creatives';

interface ImageContainerOptions {
  /** It is as large as what it is put into. */
  readonly isFitted?: boolean;
  readonly children?: readonly UiChild[];
}

/** Without children it only takes the room of the creative. */
export function makeImageContainer(
  { id, width, height }: { id: string; width: number; height: number },
  { isFitted, children }: ImageContainerOptions = {},
): UiTemplate {
  const style = isFitted ? null : describeSize({ width, height });
  return { tag: 'div', class: 'image-container', attributes: { id, style }, children };
}

/** Leads to the advertiser, in a window of its own. Without an address it is a link that leads nowhere. */
export function makeLink(url: string | undefined, { attributes, ...rest }: Partial<UiTemplate>): UiTemplate {
  const href = url ? sanitizeTemplateUrl(url) : null;
  return { tag: 'a', attributes: { ...attributes, href, target: '_blank', rel: 'noopener' }, ...rest };
}
