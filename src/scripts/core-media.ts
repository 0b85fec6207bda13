/**
 * The lowest layers of the player core, up to `media/`. The build adds all code of these layers that the core's other
 * scripts need. There are several scripts because browsers compile them at the same time.
 */
import { getVideoTagPool } from '../media/element/video-tag-pool';

// Creates the pool for the page, which may need it during a tap before there is a player.
getVideoTagPool();
