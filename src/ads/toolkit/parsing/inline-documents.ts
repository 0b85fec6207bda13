import { copyElementToNewDocument, serializeXml } from '../../../base/dom/xml-documents';
import { createExtension, type LocalRedirectExtension } from '../model/vast-extensions';
import { getChildrenNamed } from './element-readers';
import { readText } from './vast-values';

/** Copies a response that is inside another one. The original isn't changed, because it may be read again. */
export function extractDocument(element: Element): XMLDocument | string {
  try {
    return copyElementToNewDocument(element.cloneNode(true) as Element);
  } catch {
    return `<?xml version="1.0" encoding="UTF-8"?>${serializeXml(element)}`;
  }
}

/**
 * Returns "name", in lower case, if the address is "thismessage://extensions/name", by which a wrapper refers to an
 * extension.
 */
export function getLocalRedirectName(adTagUri: string): string | undefined {
  return /^thismessage:\/\/extensions\/([^?#\s]+)/i.exec(adTagUri)?.[1].toLowerCase();
}

/** Reads the extension with the ad to which a wrapper leads. If it contains several ads, none is used. */
export function parseLocalRedirectExtension(extension: Element): LocalRedirectExtension {
  const inlineAds = getChildrenNamed(extension, 'AdXml');
  const adTagUris = getChildrenNamed(extension, 'VASTAdTagURI');
  return createExtension({
    inlineAd: inlineAds.length === 1 ? readInlineAd(inlineAds[0]) : undefined,
    adTagUri: adTagUris.length === 1 ? readText(adTagUris[0]) : '',
  });
}

/** Reads an ad that consists of elements or of escaped text. */
function readInlineAd(element: Element): XMLDocument | string | undefined {
  const root = element.firstElementChild;
  return root ? extractDocument(root) : readText(element) || undefined;
}
