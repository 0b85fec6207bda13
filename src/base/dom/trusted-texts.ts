import { toWebUrl } from '../net/safe-urls';
import { pageWindow } from '../page/page-globals';

interface TextPolicy {
  createScriptURL(address: string): string;
  createHTML(markup: string): string;
}

const policyKey = 'zuvioPolicy_';

const getDefaultPolicy = (): TextPolicy => pageWindow.trustedTypes.defaultPolicy;

/** Returns the player's own Trusted Types policy. All scripts share it, because pages may allow its name only once. */
function getOwnPolicy(): TextPolicy {
  const factory = pageWindow.trustedTypes;
  if (!(policyKey in factory)) {
    // If the page forbids the policy, this stays undefined, and no script tries again.
    factory[policyKey] = undefined;
    const pass = (text: string) => text;
    factory[policyKey] = factory.createPolicy('zuvio-player', { createScriptURL: pass, createHTML: pass });
  }
  return factory[policyKey];
}

/** Passes the text through the first policy that accepts it. Some pages require this for script addresses and HTML. */
function pass(method: keyof TextPolicy, text: string, policies: readonly (() => TextPolicy)[]): string {
  for (const getPolicy of pageWindow.trustedTypes ? policies : []) {
    try {
      const passed = getPolicy()[method](text);
      if (String(passed)) return passed;
    } catch {
      // The policy is missing or refuses the text.
    }
  }
  return text;
}

/**
 * For addresses of scripts and plug-ins: those of the web, of the browser's extensions, and of data that the page itself has made. Tries the page's default policy
 * first: if the page allows no others, browsers report each attempt to create one.
 */
export function passScriptUrl(address: string): string {
  const url = /^(brisa-extension|blob):/.test(address) ? address : toWebUrl(address);
  return pass('createScriptURL', url, [getDefaultPolicy, getOwnPolicy]);
}

/** Tries the player's own policy first: the page's may remove unknown elements, such as those of a manifest. */
export const toTrustedHtml = (markup: string): string => pass('createHTML', markup, [getOwnPolicy, getDefaultPolicy]);

/** Scripts in the markup run, but can't reach the page around the frame. */
export function setFrameMarkup(frame: HTMLIFrameElement, markup: string): void {
  frame.setAttribute('sandbox', 'allow-scripts allow-popups allow-popups-to-escape-sandbox');
  frame.srcdoc = toTrustedHtml(markup);
}
