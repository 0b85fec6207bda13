/** Reports that can wait until after the first picture, as a script that the embed page fetches where there are any. */
import { sendAdDataPing } from '../base/ads/ad-data-ping';
import { LogRetryStore } from '../base/logging/event-log-retry';
import { setRequestStore } from '../base/net/internal-api-client';

setRequestStore(new LogRetryStore());
sendAdDataPing();
