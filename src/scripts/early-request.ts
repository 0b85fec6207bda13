/** Stands in the frame's page itself: what the first picture needs comes before the page's other scripts. */
import { getPlayerConfigValue } from '../base/page/config-registry';
import { makeClientNonce } from '../base/values/nonces';
import { PageScript } from '../embed/page-script';
import { completeArguments } from '../embed/player-arguments';
import { mayHaveToken } from '../embed/two-stage-tokens';
import type { PlayerArgs } from '../videodata/argument-parsers';
import { reviewEarlyPicture, showPictureEarly } from '../videodata/early-picture-start';
import { requestVideoInfoEarly } from '../videodata/early-video-info';

const { args = {} } = getPlayerConfigValue() as { args?: PlayerArgs };
const cpn = String(args.cpn || makeClientNonce());
const picture = showPictureEarly(args, cpn);
const pageScript = new PageScript((document.currentScript as HTMLScriptElement).nonce);
// A player that starts keeps a slow phone too busy to show the picture.
if (picture) picture.then(start);
else start();

function start(): void {
  const info = requestVideoInfo();
  if (picture) reviewEarlyPicture(info);
  pageScript.load();
}

function requestVideoInfo(): XMLHttpRequest | undefined {
  completeArguments(args);
  // The player takes the token, and asks with it.
  return mayHaveToken(args.video_id) ? undefined : requestVideoInfoEarly(args, cpn);
}
