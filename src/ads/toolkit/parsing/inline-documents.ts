import { copyElementToNewDocument, serializeXml } from '../../../base/dom/xml-documents';
import { createExtension, type LocalRedirectExtension } from '../model/vast-extensions';
import { getChildrenNamed } from './element-readers';
import { readText } from './vast-values';

/** An answer within another, as a document of its own. It stays in its place, too: that answer may be read again. */
export function extractDocument(element: Element): XMLDocument | string {
  try {
    return copyElementToNewDocument(element.cloneNode(true) as Element);
  } catch {
    return `<?xml version="1.0" encoding="UTF-8"?>${serializeXml(element)}`;
  }
}

/** A wrapper may lead to an extension of its own answer: "thismessage://extensions/name". In lower case, as types are. */
export function getLocalRedirectName(adTagUri: string): string | undefined {
  return /^thismessage:\/\/extensions\/([^?#\s]+)/i.exec(adTagUri)?.[1].toLowerCase();
}

/** The ad behind the wrapper. Nobody can choose among several. */
export function parseLocalRedirectExtension(extension: Element): LocalRedirectExtension {
  const inlineAds = getChildrenNamed(extension, 'AdXml');
  const adTagUris = getChildrenNamed(extension, 'VASTAdTagURI');
  return createExtension({
    inlineAd: inlineAds.length === 1 ? readInlineAd(inlineAds[0]) : undefined,
    adTagUri: adTagUris.length === 1 ? (adTagUris[0].textContent ?? '') : '',
  });
}

/** As elements or, escaped, as a text. */
function readInlineAd(element: Element): XMLDocument | string | undefined {
  const root = element.firstElementChild;
  return root ? extractDocument(root) : readText(element) || undefined;
}
