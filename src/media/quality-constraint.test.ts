/*
 * Checks how quality constraints combine, what they allow and how a page presets a quality. The
 * constraints below are shared by the tests and differ in their bounds, in whether they are
 * forced, and in a letter for the reason, which shows whose constraint won.
 */
import { describe, expect, test } from 'vitest';
import { pageWindow } from '../base/page/page-globals';
import { getPresetQuality } from '../base/storage/player-settings';
import {
  createQualityConstraint,
  getConstraintQuality,
  intersectQualityConstraints,
  isLocked,
  isQualityAllowed,
  unconstrainedQualityConstraint,
} from './quality-constraint';
import { qualityHeights } from './quality-names';

const preset = createQualityConstraint('auto', 'hd1080', false, 's');
const fit = createQualityConstraint('auto', 'hd720', false, 'r');
const locked = createQualityConstraint('hd1080', 'hd1080', true, 'm');
const accelerated = createQualityConstraint('large', 'large', true, 'c');
/**
 * Forced, but without a height to force: it lifts earlier constraints and doesn't count as locked.
 */
const forcedAuto = createQualityConstraint('auto', 'auto', true, 'm');

describe('intersectQualityConstraints', () => {
  test.each([
    ['a forced automatic one on the right clears all', locked, forcedAuto, unconstrainedQualityConstraint],
    ['a forced automatic one on the left gives way', forcedAuto, preset, preset],
    ['a locked one survives what follows', locked, fit, locked],
    ['a forced one replaces what stands before', locked, accelerated, accelerated],
    ['the lower bound brings its reason', preset, fit, { ...fit, reason: 'r' }],
    ['the left one stays when it is the result', fit, preset, fit],
    [
      'lower bounds hold without an upper one',
      createQualityConstraint('medium', 'auto', false, 'u'),
      createQualityConstraint('large', 'auto', false, 'd'),
      { minHeight: 480, maxHeight: 0, forced: false, reason: 'u' },
    ],
  ])('%s', (_, left, right, result) => {
    // The order of the arguments matters: `forcedAuto` clears what stands to its left, but gives
    // way to what stands to its right.
    expect(intersectQualityConstraints(left, right)).toEqual(result);
  });
});

test('a constraint names its quality and allows the ones within', () => {
  expect([locked, preset, forcedAuto].map(isLocked)).toEqual([true, false, false]);
  expect(getConstraintQuality({ ...preset, maxHeight: 144 })).toBe('tiny');
  // A height must match a quality exactly to get its name, so 1079 isn't rounded to a neighbour.
  expect(getConstraintQuality({ ...preset, maxHeight: 1079 })).toBe('auto');
  // The upper bound itself is still allowed.
  expect(['large', 'hd720', 'hd1080'].map((name) => isQualityAllowed(fit, name))).toEqual([true, true, false]);
});

test('pages can preset every quality', () => {
  const names = Object.keys(qualityHeights);
  const read = names.map((name) => {
    pageWindow.presetting_video_quality = name;
    // The setting must be read within the loop, as the next name overwrites it.
    return getPresetQuality();
  });
  // Removed before the check, so that a failed one doesn't leave the setting behind on the shared
  // window.
  delete pageWindow.presetting_video_quality;
  expect(read).toEqual(names);
});
