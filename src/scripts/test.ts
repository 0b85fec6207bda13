/** The main script of the page that the phone app opens. `measurement.ts` decides what the app is told, and when. */
import '../embed/app-page';
