/** The controls, as a script that comes after the first picture. */
import { UxModule } from '../controls/ux-module';
import { registerModule } from '../player/modules/player-module';

registerModule('ux', UxModule);
