import { pageWindow } from '../page/page-globals';

interface TextPolicy {
  createScriptURL(address: string): string;
  createHTML(markup: string): string;
}

const policyKey = 'zuvioPolicy_';

const getDefaultPolicy = (): TextPolicy => pageWindow.trustedTypes.defaultPolicy;

/** All scripts of the player share one, which lies where only they look for it: pages may allow its name only once. */
function getOwnPolicy(): TextPolicy {
  const factory = pageWindow.trustedTypes;
  if (!(policyKey in factory)) {
    // Stays so where the page forbids it.
    factory[policyKey] = undefined;
    const pass = (text: string) => text;
    factory[policyKey] = factory.createPolicy('zuvio-player', { createScriptURL: pass, createHTML: pass });
  }
  return factory[policyKey];
}

/** Some pages take addresses of scripts, and markup, only from a policy that has passed them. */
function pass(method: keyof TextPolicy, text: string, policies: readonly (() => TextPolicy)[]): string {
  for (const getPolicy of pageWindow.trustedTypes ? policies : []) {
    try {
      const passed = getPolicy()[method](text);
      if (String(passed)) return passed;
    } catch {
      // There is none, or it doesn't take this.
    }
  }
  return text;
}

/** Pages may list their policies, and browsers report each attempt to make another: the page's own for all comes first. */
export const passScriptUrl = (address: string): string =>
  pass('createScriptURL', address, [getDefaultPolicy, getOwnPolicy]);

/** The page's own policy may take out elements that it doesn't know, such as those of a manifest: the player's comes first. */
export const passMarkup = (markup: string): string => pass('createHTML', markup, [getOwnPolicy, getDefaultPolicy]);
