/** The controls. This script loads after the first picture. */
import { UxModule } from '../controls/ux-module';
import { registerModule } from '../player/modules/player-module';

registerModule('ux', UxModule);
