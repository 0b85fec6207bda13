import { getConfigValueOrUndefined, getPlayerConfigValue } from '../../base/page/config-registry';
import { getPageGlobal, setPageGlobal } from '../../base/page/page-globals';
import { makeClientNonce } from '../../base/values/nonces';
import type { PlayerArgs } from '../../videodata/argument-parsers';
import { hasEarlyRequest, requestVideoInfoEarly } from '../../videodata/early-video-info';
import { completeArguments } from '../player-arguments';
import { mayHaveToken } from '../two-stage-tokens';
import type { FirstMedia } from './first-media';
import { mayShowPictureEarly, readFirstMedia, reviewEarlyPicture, showPictureEarly } from './first-picture';

const globalName = 'zv.player.frameStart_';
/** Milliseconds. With a later answer the player shows the picture itself. */
const ANSWER_PATIENCE = 1000;

/**
 * What the page in the frame does first: it asks for its video, and for the media of the first picture where that may come
 * before the player. A script in the page's text does so as early as can be; without one the page's own script does.
 * Answers when the player may start, unless it may at once.
 */
export function startFrame(): Promise<unknown> | undefined {
  // The script of an older page leaves no mark.
  if (getPageGlobal(globalName) || hasEarlyRequest()) return undefined;
  setPageGlobal(globalName, true);
  const { args = {} } = getPlayerConfigValue() as { args?: PlayerArgs };
  completeArguments(args);
  const cpn = String(args.cpn || makeClientNonce());
  const requestVideoInfo = () => {
    // The player takes the token, and asks with it.
    return mayHaveToken(args.video_id) ? undefined : requestVideoInfoEarly(args, cpn);
  };

  const canShow = mayShowPictureEarly(args);
  const known = getConfigValueOrUndefined<FirstMedia>('FIRST_MEDIA');
  const picture = canShow && known && showPictureEarly(known, args, cpn);
  // The video's information would only hold it up.
  if (picture) return picture.then(() => void reviewEarlyPicture(requestVideoInfo()));
  const info = requestVideoInfo();
  if (!canShow || known || !info) return undefined;
  const answer = readFirstMedia(info).catch(() => undefined);
  const silence = new Promise<undefined>((resolve) => setTimeout(resolve, ANSWER_PATIENCE));
  return Promise.race([answer, silence]).then((first) => first && showPictureEarly(first, args, cpn));
}
