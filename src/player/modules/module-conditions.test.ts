/*
 * Checks the rules that decide which modules a video gets, without creating a module. The first
 * table builds the config and the video from the same arguments and runs `isWanted` for the keys
 * of `videoModules`. The second looks at the WebGL rule alone, where the browser's support and the
 * fitting projections are set by hand.
 */
import { expect, test } from 'vitest';
import { PlayerConfig } from '../../videodata/player-config';
import { VideoData } from '../../videodata/video-data';
import { moduleRules, videoModules } from './module-conditions';

const captions = { ttsurl: 'https://www.zuvio.com/api/timedtext' };
const annotations = { iv_invideo_url: 'https://www.zuvio.com/annotations_invideo' };

/**
 * An empty renderer is enough, because the rule tests only whether the object is there.
 */
const heldEndscreen = JSON.stringify({ endscreen: { endscreenRenderer: {} } });

/** With these arguments a video needs no modules. */
const bareArgs = { rel: '0', controls: '0' };
const related = { rel: '1' };

test.for<[args: Record<string, string>, presentingType: number, wanted: string[]]>([
  [{}, 1, []],
  [related, 1, ['endscreen']],
  [related, 2, []],
  [related, 3, ['endscreen']],
  [{ ...related, live_playback: '1' }, 1, []],
  [{ ...related, live_playback: '1', fflags: 'allow_live_autoplay=true' }, 1, ['endscreen']],
  [{ el: 'embedded', controls: '1' }, 1, ['remote']],
  [captions, 1, ['captions']],
  [{ ...captions, ps: 'lrn3' }, 1, []],
  [annotations, 1, ['annotations_module']],
  [{ ...annotations, fflags: 'disable_new_iv_module_create_logic=true' }, 1, []],
  [{ ps: 'creator-endscreen-editor' }, 1, ['creatorendscreen']],
  [{ player_response: heldEndscreen }, 1, ['creatorendscreen']],
  [{ player_response: heldEndscreen, suppress_creator_endscreen: '1' }, 1, []],
  [{ ...annotations, ps: 'annotation-editor', controls: '1', use_native_controls: '1' }, 1, []],
  [{ zpc_module: '1', vesko_module: '1', c: 'WEB_NUBREL' }, 1, ['zpc', 'vesko', 'nubrel']],
])('%o as player %i has the modules %o', ([ownArgs, presentingType, wanted]) => {
  // A row's own arguments come last, so that `rel: '1'` replaces the `rel: '0'` of the bare ones.
  const args = { ...bareArgs, ...ownArgs };
  const situation = { config: new PlayerConfig(args), videoData: new VideoData(args), presentingType };
  // `filter` keeps the order of `videoModules`, so a row has to list its modules in that order.
  // "ux" and "menus" are not in that list and never show up here.
  expect(videoModules.filter((key) => moduleRules[key].isWanted(situation))).toEqual(wanted);
});

// A projection's experiment is enough without spherical support, whereas the effects for flat
// videos need both.
test.for<[streams: string[], flags: string, sphericalSupport: boolean, isWanted: boolean]>([
  [['hasMeshStream'], '', false, false],
  [['hasMeshStream'], 'enable_mesh_stellin=true', false, true],
  // If several projections fit the video, only the first one counts.
  [['hasMeshStream', 'hasLeftRightStereoStream'], 'html5_enable_anaglyph3d=true', false, false],
  [['hasLeftRightStereoStream'], 'html5_enable_anaglyph3d=true', false, true],
  [['hasEquirectangular3dStream'], '', true, true],
  [[], '', true, false],
  [[], 'enable_white_noise=true', true, true],
  [[], 'enable_white_noise=true', false, false],
])('a video with %o, flags "%s" and spherical support %s uses WebGL: %s', ([streams, fflags, support, isWanted]) => {
  const config = new PlayerConfig({ fflags });
  config.isSphericalSupported = () => support;
  const videoData = new VideoData({});
  // Sets the checks on this one video. With a mesh and a stereo stream, the search stops at the
  // mesh rule, whose flags lack `html5_enable_anaglyph3d`, so the result is false.
  for (const name of streams) Object.assign(videoData, { [name]: () => true });
  expect(moduleRules.webgl.isWanted({ config, videoData, presentingType: 1 })).toBe(isWanted);
});
