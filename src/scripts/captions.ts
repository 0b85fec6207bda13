/** The captions. This script loads for videos that have captions. */
import { CaptionsModule } from '../modules/captions/captions-module';
import { registerModule } from '../player/modules/player-module';

registerModule('captions', CaptionsModule);
