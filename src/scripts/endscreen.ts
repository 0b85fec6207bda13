/** What the viewer sees after a video. This script loads while the video plays. */
import { EndscreenModule } from '../modules/endscreen/endscreen-module';
import { registerModule } from '../player/modules/player-module';

registerModule('endscreen', EndscreenModule);
