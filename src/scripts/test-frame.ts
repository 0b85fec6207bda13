/** The first script of the page that the phone app opens. */
import '../embed/app-frame';
