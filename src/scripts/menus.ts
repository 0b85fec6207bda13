/** Menus and other parts that viewers open. This script loads when the viewer first uses the player. */
import { MenusModule } from '../controls/menus-module';
import { registerModule } from '../player/modules/player-module';

registerModule('menus', MenusModule);
