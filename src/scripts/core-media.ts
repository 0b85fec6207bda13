/**
 * The first part of the player core: its lowest layers, up to `media/`. The build adds all code from these layers that
 * the core's other parts need. The core has several parts because browsers compile them at the same time.
 */
import { getVideoTagPool } from '../media/element/video-tag-pool';

// Creates the page's pool of video elements. The page may need it during a tap, even before there is a player.
getVideoTagPool();
