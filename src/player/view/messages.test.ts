/*
 * Checks the filling in of messages: `$1$&` is inserted literally, an empty message doesn't fall
 * back to the other text, and a placeholder without a parameter stays as it is.
 */
import { expect, test } from 'vitest';
import { setMessages } from '../../base/page/message-table';
import { defaultMessages, getLocalizedMessage } from './messages';

test.each([
  ['ZVP_AD_POD_POSITION', { AD_INDEX: 2, ADS_COUNT: 3 }, '2 of 3'],
  ['ZVP_AD_NOTIFICATION', { X_SECONDS: 5 }, 'Ad in 5s'],
  ['ZVP_PLAYBACK_SPEED_CHANGED', { rate: '$1$&' }, 'Speed is $1$&'],
  ['ZVP_EMPTY', {}, ''],
  ['ZVP_UNKNOWN', { NAME: 'x' }, 'else x $OTHER'],
])('%s with %o', (key, parameters, text) => {
  setMessages({ ...defaultMessages, ZVP_EMPTY: '' });
  expect(getLocalizedMessage(key, parameters, 'else $NAME $OTHER')).toBe(text);
});
