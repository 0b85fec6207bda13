/**
 * Replaces `www-embed-player.ts` in pages that contain `early-request.ts`: leaves out the code that is already in that
 * script.
 */
import { EmbedPage } from '../embed/embed-page';
import { serveEmbedPage } from '../embed/page-functions';

serveEmbedPage(new EmbedPage());
