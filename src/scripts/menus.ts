/** What viewers call up, as a script that comes when they are active on the player for the first time. */
import { MenusModule } from '../controls/menus-module';
import { registerModule } from '../player/modules/player-module';

registerModule('menus', MenusModule);
