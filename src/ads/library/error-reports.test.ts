/*
 * Follows errors from a guarded call to the ping or to the page's list of errors. A replaced Image
 * turns each address set as its `src` into an entry of `pings`, where the tests read the
 * parameters back. Math.random is fixed as well, so a test decides through it whether an error is
 * drawn. The address builder and the debug flag are tested directly, without a reporter.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { pageWindow } from '../../base/page/page-globals';
import { ErrorPingUrlBuilder } from './error-ping-url';
import { AdPingErrorReporter, SampledErrorReporter } from './error-reports';
import { PerformanceTimer } from './performance-timer';
import { readDebugFlag } from './shared-reporting';

let pings: URL[];

beforeEach(() => {
  pings = [];
  vi.stubGlobal(
    'Image',
    class {
      set src(url: string) {
        pings.push(new URL(url));
      }
    },
  );
  // 0 is below the default share of 0.01, so errors are reported unless a test sets another
  // number.
  vi.spyOn(Math, 'random').mockReturnValue(0);
});

afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  // The list and the mark for the loaded script belong to the page's window. Left there, they
  // would reach the next test and keep its script from loading.
  delete pageWindow.norbix_js_errors;
  delete pageWindow.error_rep_loaded;
});

const makeReporter = () => new AdPingErrorReporter({ scheme: 'https:', host: 'ads.example', path: '/gen?id=' });

test('an address of limited length keeps what matters most and tells what was cut', () => {
  const build = (maximumLength: number, allowsTruncation: boolean) => {
    const builder = new ErrorPingUrlBuilder({ maximumLength, allowsTruncation, truncationKey: 'cut' });
    builder.add(3, { file: 'long name' }, { file: 'x' });
    builder.add(1, { context: 7 });
    // The empty first alternative is skipped and doesn't count as cut.
    builder.add(2, {}, { msg: 'no' });
    return builder.buildPingUrl('https:', 'a.example', '/p?', '&z');
  };
  const start = 'https://a.example/p?';
  // The limit counts path, suffix and parameters, but not scheme, host or `cut`. With 33, "/p?"
  // and "&z" take 5, "context=7" 9 and "&msg=no" 7. The 12 left hold "&file=long%2", which then
  // loses its "%2".
  expect(build(99, true)).toBe(`${start}context=7&msg=no&file=long%20name&z`);
  // Here the limit cuts the escape sequence of the space ("%20") in two.
  expect(build(33, true)).toBe(`${start}context=7&msg=no&file=long&cut=3&z`);
  // Here 7 characters are left for the file. "&file=long%20name" needs 17 and is passed over,
  // while "&file=x" fits exactly. `cut` still names priority 3.
  expect(build(28, false)).toBe(`${start}context=7&msg=no&file=x&cut=3&z`);
  expect(build(4, true)).toBe('');
});

test('an error is told with its place and ends in the guard', () => {
  const reporter = makeReporter();
  // What the callback sets before it throws stays in the metadata, and the call's own callback
  // still adds to the same object.
  reporter.setMetadataCallback((metadata) => {
    metadata.page = 'p';
    throw new Error('A broken callback');
  });
  const fail = () => {
    throw new TypeError('x'.repeat(600));
  };
  expect(reporter.guardedCall(5, () => 'result')).toBe('result');
  expect(pings).toEqual([]);
  expect(reporter.guardedCall('step', fail, (metadata) => Object.assign(metadata, { own: 1 }))).toBeUndefined();
  const params = Object.fromEntries(pings[0].searchParams);
  expect(params).toMatchObject({ id: 'jserror', context: 'step', page: 'p', own: '1', url: location.href });
  // "TypeError: " has 11 characters, so 501 of the 600 remain within the limit of 512.
  expect(params.msg).toBe(`TypeError: ${'x'.repeat(501)}`);
  // The place is only found in stack lines with an http or https address, so the test file must be
  // loaded from one.
  expect(params.file).toContain('error-reports.test.ts');
  expect(Number(params.line)).toBeGreaterThan(0);

  reporter.setHandledAnswer(false);
  expect(() => reporter.guardedCall(6, fail)).toThrow(TypeError);
});

test('an error that cannot be told is still told of', () => {
  // String() throws for this object while the report is being built, so a second report goes out
  // with the original context as `rctx`.
  const hostile = {
    toString() {
      throw new Error('No text');
    },
  };
  expect(makeReporter().reportError(9, hostile)).toBe(true);
  expect(Object.fromEntries(pings[0].searchParams)).toMatchObject({ context: 'ecmserr', rctx: '9' });
});

test('a guarded call is timed while the timer is on, unless it fails', () => {
  const timer = new PerformanceTimer(1, window);
  const reporter = new AdPingErrorReporter({ scheme: 'https:', host: 'ads.example', path: '/gen?id=' }, timer);
  reporter.guardedCall('good', () => {});
  reporter.guardedCall('bad', () => {
    throw new Error('Failed');
  });
  // From here on `start` returns undefined, which `end` ignores, so the callback runs untimed.
  timer.disable();
  reporter.guardedCall('late', () => {});
  expect(timer.events).toMatchObject([{ label: 'good', type: 3 }]);
});

test('few errors reach the outside script, which comes once, over https, from a host that is set', () => {
  const findScripts = () => [...document.querySelectorAll<HTMLScriptElement>('script[src*="err_rep"]')];
  const random = vi.mocked(Math.random);
  random.mockReturnValue(0.5);
  new SampledErrorReporter('errors.invalid').reportSampledError(1, new Error('Not drawn'));
  random.mockReturnValue(0);
  new SampledErrorReporter('').reportSampledError(2, new Error('Nowhere to go'));
  expect(findScripts()).toEqual([]);
  const reporter = new SampledErrorReporter('errors.invalid');
  // The first error sets `error_rep_loaded`, so the second only joins the list.
  for (const context of [3, 4]) reporter.reportSampledError(context, new Error('Drawn'));
  expect(findScripts().map(({ src }) => src)).toEqual(['https://errors.invalid/sitead/js/err_rep.js']);
  expect(pageWindow.norbix_js_errors).toMatchObject([{ context: 2 }, { context: 3 }, { context: 4 }]);
  for (const script of findScripts()) script.remove();
});

test.each([
  ['https://a.example/?norbix_debug', 'true'],
  ['https://a.example/?x=1&norbix_debug=', 'true'],
  ['https://a.example/#norbix_debug=abc&x=1', 'abc'],
  ['https://a.example/?norbix_debugger=1', ''],
  ['https://a.example/?norbix_debug=%E2', ''],
])('the address %s has the debug flag "%s"', (url, flag) => {
  expect(readDebugFlag(url)).toBe(flag);
});
