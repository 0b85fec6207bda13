/** The main script of the page that the phone app opens. `app-page.ts` explains what the app is told, and when. */
import '../embed/app-page';
