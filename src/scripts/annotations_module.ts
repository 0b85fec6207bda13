/** Annotations and end screens that creators add to their videos. This script loads for videos that have them. */
import { AnnotationsModule } from '../modules/annotations/annotations-module';
import { CreatorEndscreenModule } from '../modules/annotations/creator-endscreen/creator-endscreen-module';
import { startWidgetKit } from '../modules/annotations/widgets/widget-kit';
import { registerModule } from '../player/modules/player-module';

registerModule('annotations_module', AnnotationsModule);
registerModule('creatorendscreen', CreatorEndscreenModule);
startWidgetKit();
