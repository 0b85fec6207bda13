/** The script of the page in the player's frame. It loads the player and connects it to the host page. */
import { EarlyStart } from '../embed/early/early-start';
import { EmbedPage } from '../embed/embed-page';
import { serveEmbedPage } from '../embed/page-functions';

const early = new EarlyStart();
serveEmbedPage(new EmbedPage((startPlayer) => early.run(startPlayer)));
