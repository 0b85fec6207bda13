/** What follows when a video has ended, as a script that comes while it plays. */
import { EndscreenModule } from '../modules/endscreen/endscreen-module';
import { registerModule } from '../player/modules/player-module';

registerModule('endscreen', EndscreenModule);
