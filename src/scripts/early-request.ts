/** Stands in the frame's page itself: the answer comes while the page's other scripts are still on their way. */
import { getPlayerConfigValue } from '../base/page/config-registry';
import { rescuePageScript } from '../embed/page-script-rescue';
import { completeArguments } from '../embed/player-arguments';
import { mayHaveToken } from '../embed/two-stage-tokens';
import type { PlayerArgs } from '../videodata/argument-parsers';
import { showPictureEarly } from '../videodata/early-picture-start';
import { requestVideoInfoEarly } from '../videodata/early-video-info';

rescuePageScript();
const { args } = getPlayerConfigValue() as { args?: PlayerArgs };
if (args) {
  completeArguments(args);
  // The player takes the token, and asks with it.
  const start = performance.now();
  const sent = mayHaveToken(args.video_id) ? undefined : requestVideoInfoEarly(args);
  if (sent) showPictureEarly(sent.request, args, sent.nonce!, performance.now() - start);
}
