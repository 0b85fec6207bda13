/** Stands in the frame's page itself: what the first picture needs comes before the page's other scripts. */
import { getPlayerConfigValue } from '../base/page/config-registry';
import { PageScript } from '../embed/page-script';
import { completeArguments } from '../embed/player-arguments';
import { mayHaveToken } from '../embed/two-stage-tokens';
import type { PlayerArgs } from '../videodata/argument-parsers';
import { showPictureEarly } from '../videodata/early-picture-start';
import { requestVideoInfoEarly } from '../videodata/early-video-info';

const pageScript = new PageScript((document.currentScript as HTMLScriptElement).nonce);
const picture = beginPlayback();
// A player that starts keeps a slow phone too busy to show the picture.
if (picture) picture.then(() => pageScript.load());
else pageScript.load();

/** Resolves when the picture shows, or isn't worth the wait; nothing where none comes early. */
function beginPlayback(): Promise<unknown> | undefined {
  const { args } = getPlayerConfigValue() as { args?: PlayerArgs };
  if (!args) return undefined;
  completeArguments(args);
  const start = performance.now();
  // The player takes the token, and asks with it.
  const sent = mayHaveToken(args.video_id) ? undefined : requestVideoInfoEarly(args);
  return sent && showPictureEarly(sent.request, args, sent.nonce!, performance.now() - start);
}
