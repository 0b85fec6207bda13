import { formatTime } from '../../../base/page/message-table';

/** Returns a text such as "1:05:07" or "0:09". Negative times count as 0. */
export const formatSecondsAsClock = (seconds: number) => formatTime(Math.max(Math.round(seconds), 0));
