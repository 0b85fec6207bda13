/** Replaces `www-embed-player.ts` in pages that contain `early-request.ts`. It doesn't include the same code again. */
import { EmbedPage } from '../embed/embed-page';
import { serveEmbedPage } from '../embed/page-functions';

serveEmbedPage(new EmbedPage());
