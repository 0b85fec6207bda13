import { pageWindow } from '../page/page-globals';

interface TextPolicy {
  createScriptURL(address: string): string;
  createHTML(markup: string): string;
}

const policyKey = 'zuvioPolicy_';

/**
 * Pages may list their policies, and browsers report each attempt to make another: the page's own for all comes first, and all
 * scripts of the player share one. It lies where only they look for it.
 */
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
function pass(method: keyof TextPolicy, text: string): string {
  const sources: (() => TextPolicy)[] = [() => pageWindow.trustedTypes.defaultPolicy, getOwnPolicy];
  for (const getPolicy of pageWindow.trustedTypes ? sources : []) {
    try {
      const passed = getPolicy()[method](text);
      if (String(passed)) return passed;
    } catch {
      // There is none, or it doesn't take this.
    }
  }
  return text;
}

export const passScriptUrl = (address: string): string => pass('createScriptURL', address);
export const passMarkup = (markup: string): string => pass('createHTML', markup);
