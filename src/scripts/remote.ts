/** Playback on the viewer's other screens, as a script that comes once the video plays. */
import { RemoteModule } from '../modules/remote/remote-module';
import { registerModule } from '../player/modules/player-module';

registerModule('remote', RemoteModule);
