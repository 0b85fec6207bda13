/** Sends reports that can wait. The embed page loads this script after the first picture. */
import { sendAdDataPing } from '../base/ads/ad-data-ping';
import { LogRetryStore } from '../base/logging/event-log-retry';
import { setRequestStore } from '../base/net/internal-api-client';

setRequestStore(new LogRetryStore());
sendAdDataPing();
