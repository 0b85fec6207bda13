import { formatTime } from '../../../base/page/message-table';

/** "1:05:07" or "0:09": of an ad's length, or what is left of it. */
export const formatSecondsAsClock = (seconds: number) => formatTime(Math.max(Math.round(seconds), 0));
