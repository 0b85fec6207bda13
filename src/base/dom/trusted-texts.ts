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
    // If the page forbids the policy, creating it throws an error. The key then stays undefined, so that no script
    // tries again.
    factory[policyKey] = undefined;
    const pass = (text: string) => text;
    factory[policyKey] = factory.createPolicy('zuvio-player', { createScriptURL: pass, createHTML: pass });
  }
  return factory[policyKey];
}

/**
 * Some pages accept script addresses and HTML only after a Trusted Types policy has passed them. Lets the first policy
 * that accepts the text pass it. If none accepts it, returns the text unchanged.
 */
function pass(method: keyof TextPolicy, text: string, policies: readonly (() => TextPolicy)[]): string {
  for (const getPolicy of pageWindow.trustedTypes ? policies : []) {
    try {
      const passed = getPolicy()[method](text);
      if (String(passed)) return passed;
    } catch {
      // This policy is missing or refuses the text: the next one is tried.
    }
  }
  return text;
}

/**
 * Returns the address of a script or plug-in in the form that browsers accept. Replaces it if it belongs neither to the
 * web, nor to a browser's extension, nor to data that the page itself has made. Tries the page's default policy first:
 * if the page allows no others, browsers report each attempt to create one.
 */
export function passScriptUrl(address: string): string {
  const url = /^(brisa-extension|blob):/.test(address) ? address : toWebUrl(address);
  return pass('createScriptURL', url, [getDefaultPolicy, getOwnPolicy]);
}

/**
 * Returns the markup in the form that browsers accept. Tries the player's own policy first: the page's policy may
 * remove unknown elements, such as those of a manifest.
 */
export const toTrustedHtml = (markup: string): string => pass('createHTML', markup, [getOwnPolicy, getDefaultPolicy]);

/** Shows the markup in the frame. Its scripts run, but can't reach the page around the frame. */
export function setFrameMarkup(frame: HTMLIFrameElement, markup: string): void {
  frame.setAttribute('sandbox', 'allow-scripts allow-popups allow-popups-to-escape-sandbox');
  frame.srcdoc = toTrustedHtml(markup);
}
