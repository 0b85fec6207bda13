/*
 * Checks when `PlayerCsiTimer` adds the player's values to the latency report, and whether it
 * sends the report itself. Image requests are caught in `sent`, one address for each report.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { getCsiTimingRecord } from '../../base/logging/latency-records';
import { PlayerConfig } from '../../videodata/player-config';
import { PlayerCsiTimer } from './latency-timer';

const sent: string[] = [];

beforeEach(() => {
  sent.length = 0;
  vi.stubGlobal(
    'Image',
    class {
      set src(url: string) {
        sent.push(url);
      }
    },
  );
});

test.each([
  ['an embedded page with autoplay', { el: 'embedded' }, true, [2000, 1500, 'x'], 1],
  ['an embedded page whose viewer starts', { el: 'embedded' }, false, [undefined, undefined, undefined], 0],
  ['a watch page, which reports itself', {}, false, [2000, 1500, 'x'], 0],
])('on %s', (_, args, isAutoplay, recorded, reportCount) => {
  const config = new PlayerConfig({ ...args, enablecsi: '1', csi_page_type: 'embed' });
  const pending = { pendingTicks: new Map([['ad_bs', 1500]]), pendingInfos: new Map([['ad_at', 'x']]) };
  const timer = new PlayerCsiTimer(config, pending);
  timer.reset();
  // Without a `_start` tick, the timer wouldn't send a report in any of these cases.
  timer.tick('_start', 1000);
  timer.startPlayerCsiTiming({ isAutoplay }, 2000);
  // Must change nothing: in the timed cases `pbs` stays 2000, and no second report goes out.
  timer.startPlayerCsiTiming({ isAutoplay }, 3000);
  const { tick, info } = getCsiTimingRecord();
  expect([tick.pbs, tick.ad_bs, info.ad_at]).toEqual(recorded);
  expect(sent).toHaveLength(reportCount);
});
