import type { UiChild, UiTemplate } from '../../../ui/ui-component';
import { sanitizeTemplateUrl } from '../core/templates';
import { describeSize } from '../model/resource-creatives';

interface ImageContainerOptions {
  /** Whether the image takes the size of its container. */
  readonly isFitted?: boolean;
  readonly children?: readonly UiChild[];
}

/**
 * A box of the creative's size or, with `isFitted`, without a size of its own. Without `children`, the box is empty.
 */
export function makeImageContainer(
  { elementId: id, width, height }: { elementId: string; width: number; height: number },
  { isFitted, children }: ImageContainerOptions = {},
): UiTemplate {
  const style = isFitted ? null : describeSize({ width, height });
  return { tag: 'div', class: 'image-container', attributes: { id, style }, children };
}

/** A link that opens the advertiser's page in a new window. Without `url`, it does nothing. */
export function makeLink(url: string | undefined, { attributes, ...rest }: Partial<UiTemplate>): UiTemplate {
  const href = url ? sanitizeTemplateUrl(url) : null;
  return { tag: 'a', attributes: { ...attributes, href, target: '_blank', rel: 'noopener' }, ...rest };
}
