/** The controls, as a script that comes after the first picture. */
import { StatsPanel } from '../controls/overlays/stats/stats-panel';
import { UxModule } from '../controls/ux-module';
import { registerStatsPanel } from '../player/app/stats-panel-class';
import { registerModule } from '../player/modules/player-module';

registerModule('ux', UxModule);
registerStatsPanel(StatsPanel);
