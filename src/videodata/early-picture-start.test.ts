/*
 * Checks in which cases a video's picture is started ahead of the player, by counting `fetch`
 * calls and video elements. Each case builds an answer that lists the same two formats, fires
 * `loadend` by hand and then counts.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { createFunctionName } from '../base/page/core-calls';
import { pageWindow, setPageGlobal } from '../base/page/page-globals';
import { takeEarlyElement } from '../media/early-picture';
import { showPictureEarly } from './early-picture-start';

const descriptions: Record<string, string>[] = [
  { type: 'video/mp4; codecs="avc1.640028"', size: '1920x1080' },
  { type: 'audio/mp4; codecs="mp4a.40.2"' },
];
/**
 * The index starts at byte 50, right after the last byte of the init range, so the headers form
 * one block from byte 0.
 */
const formats = descriptions.map(
  (format) =>
    new URLSearchParams({
      ...format,
      init: '0-49',
      index: '50-99',
      clen: '999',
      url: 'https://r1.zuviovideo.com/v?id=1',
    }),
);

afterEach(() => {
  // This restores only what `stubGlobal` replaced. The two page globals have to be reset by hand,
  // or they would leak into the next case.
  vi.unstubAllGlobals();
  pageWindow.presetting_video_quality = undefined;
  setPageGlobal(createFunctionName, undefined);
});

test.each([
  { answer: '', isShown: true },
  { answer: 'ad_module=1', isShown: false },
  { answer: 'status=fail', isShown: false },
  { answer: '', args: { start: '20' }, isShown: false },
  // The player asks for the media itself by then.
  { answer: '', isLate: true, isShown: false },
])(
  'a picture with "$answer" and $args, late: $isLate, shows early: $isShown',
  async ({ answer, args = {}, isLate, isShown }) => {
    // The promise never settles, so a case counts requests without any media arriving.
    const send = vi.fn(() => new Promise(() => {}));
    vi.stubGlobal('fetch', send);
    pageWindow.presetting_video_quality = 'hd1080';
    // Joining turns each format into its query text. The encoding keeps their `&` and `=` from
    // splitting the outer answer.
    const responseText = `adaptive_fmts=${encodeURIComponent(formats.join())}&${answer}`;
    const info = Object.assign(new EventTarget(), { responseText }) as unknown as XMLHttpRequest;

    const playerStart = showPictureEarly(info, args, 'nonce', 0);
    if (isLate) setPageGlobal(createFunctionName, () => {});
    info.dispatchEvent(new Event('loadend'));
    await playerStart;
    await new Promise((resolve) => setTimeout(resolve));
    expect([send.mock.calls.length, document.querySelectorAll('video').length]).toEqual(isShown ? [2, 1] : [0, 0]);
    takeEarlyElement();
  },
);
