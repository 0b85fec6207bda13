import { expect, test } from 'vitest';
import { pageWindow } from '../page/page-globals';
import { passScriptUrl, toTrustedHtml } from './trusted-texts';

test("a page's default policy is used for script addresses, but doesn't change XML", () => {
  pageWindow.trustedTypes.createPolicy('default', {
    createHTML: () => 'clean',
    createScriptURL: (address: string) => `${address}?checked`,
  });
  expect([toTrustedHtml('<MPD/>'), passScriptUrl('a.js')].map(String)).toEqual(['<MPD/>', 'a.js?checked']);
});
