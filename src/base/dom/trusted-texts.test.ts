import { expect, test } from 'vitest';
import { pageWindow } from '../page/page-globals';
import { passMarkup, passScriptUrl } from './trusted-texts';

test("a page's policy for all texts decides about script addresses, but doesn't clean what is no page", () => {
  pageWindow.trustedTypes.createPolicy('default', {
    createHTML: () => 'clean',
    createScriptURL: (address: string) => `${address}?checked`,
  });
  expect([passMarkup('<MPD/>'), passScriptUrl('a.js')].map(String)).toEqual(['<MPD/>', 'a.js?checked']);
});
