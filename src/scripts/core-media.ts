/**
 * The lowest layers of the player core, up to `media/`. The build adds to this what the scripts above use of them: browsers
 * compile the core's scripts side by side.
 */
import { getVideoTagPool } from '../media/element/video-tag-pool';

// The page fills the pool inside a gesture of the viewer, before there is a player.
getVideoTagPool();
