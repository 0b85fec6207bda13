import { getConfigValueOrUndefined, getPlayerConfigValue } from '../../base/page/config-registry';
import { getPageGlobal, setPageGlobal } from '../../base/page/page-globals';
import { makeClientNonce } from '../../base/values/nonces';
import type { PlayerArgs } from '../../videodata/argument-parsers';
import { requestVideoInfoEarly } from '../../videodata/early-video-info';
import { completeArguments } from '../player-arguments';
import { mayHaveToken } from '../two-stage-tokens';
import type { FirstMedia } from './first-media';
import { mayShowPictureEarly, readFirstMedia, reviewEarlyPicture, showPictureEarly } from './first-picture';

const globalName = 'zv.player.frameStart_';
/** Milliseconds to wait for the answer about the video. If it takes longer, there is no early picture. */
const ANSWER_PATIENCE = 1000;

/**
 * Runs first in the frame's page. Requests the information about the video and, if the first picture may show before
 * the player, its media. Returns a promise for the time when the player may start, or undefined if it may start at
 * once.
 */
export function startFrame(): Promise<unknown> | undefined {
  // Returns if the frame has already started.
  if (getPageGlobal(globalName)) return undefined;
  setPageGlobal(globalName, true);
  const { args = {} } = getPlayerConfigValue() as { args?: PlayerArgs };
  completeArguments(args);
  const cpn = String(args.cpn || makeClientNonce());
  const requestVideoInfo = () => {
    // If there may be a stored token for the video, sends nothing: the player then sends this request itself, with the
    // token.
    return mayHaveToken(args.video_id) ? undefined : requestVideoInfoEarly(args, cpn);
  };

  const canShow = mayShowPictureEarly(args);
  const known = getConfigValueOrUndefined<FirstMedia>('FIRST_MEDIA');
  const picture = canShow && known && showPictureEarly(known, args, cpn);
  // Requests the video's information only after the picture shows, so as not to delay it.
  if (picture) return picture.then(() => void reviewEarlyPicture(requestVideoInfo()));
  const info = requestVideoInfo();
  if (!canShow || known || !info) return undefined;
  const answer = readFirstMedia(info).catch(() => undefined);
  const silence = new Promise<undefined>((resolve) => setTimeout(resolve, ANSWER_PATIENCE));
  return Promise.race([answer, silence]).then((first) => first && showPictureEarly(first, args, cpn));
}
