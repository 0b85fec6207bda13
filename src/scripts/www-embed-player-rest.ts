/** The same as `www-embed-player.ts` for pages that have `early-request.ts` in their text: what that does isn't in here. */
import { EmbedPage } from '../embed/embed-page';
import { serveEmbedPage } from '../embed/page-functions';

serveEmbedPage(new EmbedPage());
