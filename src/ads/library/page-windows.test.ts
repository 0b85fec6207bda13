/*
 * Tests the search through nested windows with plain objects in their place. An unreadable window
 * is imitated by a `document` getter that throws, as browsers do for windows of other sites.
 */
import { expect, test } from 'vitest';
import {
  findHighestReadableAncestor,
  findTopReachableWindow,
  getPageAdContext,
  isWindowAccessible,
} from './page-windows';

/** Makes nested windows, the outermost first. Only the documents of those in `readable` can be read. */
function nestWindows(names: string, readable: string, context: Record<string, object> = {}): Window[] {
  const windows: Window[] = [];
  for (const name of names) {
    const target = { norbix_ad_context: context[name] } as unknown as Window;
    // The outermost window is its own parent, as in browsers. The search upwards ends there.
    Object.defineProperties(target, {
      parent: { value: windows[windows.length - 1] ?? target },
      document: {
        get() {
          if (readable.includes(name)) return {};
          throw new DOMException('Blocked', 'SecurityError');
        },
      },
    });
    windows.push(target);
  }
  return windows;
}

test('the highest readable window may lie behind one of another site', () => {
  // The search doesn't stop at the unreadable `b`, so it reaches `a`, two levels above `c`.
  const [a, b, c] = nestWindows('abc', 'ac');
  expect([a, b, c, null].map(isWindowAccessible)).toEqual([true, false, true, false]);
  expect(findHighestReadableAncestor(c)).toEqual({ window: a, depth: 2 });
  const [, , alone] = nestWindows('abc', 'c');
  expect(findHighestReadableAncestor(alone)).toEqual({ window: alone, depth: 0 });
});

test.each([
  ['q.r.s', true, ['p.q.r.s', 'q.r.s'], true],
  ['never', true, ['p.q.r.s', 'q.r.s', 'r.s'], false],
  ['q.r.s', false, [], false],
])(
  'a document domain is shortened no further than needed, and never unasked (%s, %s)',
  (shared, relaxes, tried, isReached) => {
    const assigned: string[] = [];
    const document = {
      get domain() {
        return assigned[assigned.length - 1] ?? 'p.q.r.s';
      },
      set domain(value) {
        assigned.push(value);
      },
    };
    const parent = {
      get document() {
        // The parent becomes readable only at exactly this domain, so shortening too little or too
        // far would both fail.
        if (document.domain === shared) return {};
        throw new DOMException('Blocked', 'SecurityError');
      },
    } as Window;
    const own = { document, parent } as unknown as Window;
    expect(findTopReachableWindow(own, relaxes)).toBe(isReached ? parent : own);
    // The full domain is assigned first, because browsers treat a domain that was set explicitly
    // differently from an untouched one, even if the text is the same. With "never", the attempts
    // end at two labels.
    expect(assigned).toEqual(tried);
  },
);

test('the context of a page is found in the frame or right around it', () => {
  const context = { pageViewId: '12' };
  const [, b, c] = nestWindows('abc', 'abc', { a: context });
  expect(getPageAdContext(b)).toBe(context);
  // Only the frame and its direct parent are searched, and `a` is two levels above `c`.
  expect(getPageAdContext(c)).toBeUndefined();
  // The parent has a context, but its document can't be read, so it is skipped.
  const [, hidden] = nestWindows('ab', 'b', { a: context });
  expect(getPageAdContext(hidden)).toBeUndefined();
});
