/** The page that the phone app opens: what the app hears, and when, stands in `app-page.ts`. */
import '../embed/app-page';
