/** Playback on the viewer's other screens. This script loads when the video plays. */
import { RemoteModule } from '../modules/remote/remote-module';
import { registerModule } from '../player/modules/player-module';

registerModule('remote', RemoteModule);
