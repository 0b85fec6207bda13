/*
 * Checks how caption tracks pick a format, compare with each other, build their display name and
 * judge their validity. The tests build tracks from plain argument objects and share no state.
 */
import { expect, test } from 'vitest';
import { CaptionTrack } from './language-tracks';

// Without a usable `format` the constructor starts from 1, which gives way to the highest listed
// number, so "1,3,2" yields 3. An explicit 2 is kept although 3 is listed.
test.each([
  [{ formats: '1,3,2' }, 3],
  [{ formats: '1,3', format: 2 }, 2],
  [{ formats: 'vtt,' }, 1],
])('caption track %o uses format %i', (args, format) => {
  expect(new CaptionTrack(args).format).toBe(format);
});

test('caption tracks are told apart by their text form, not by their address', () => {
  const args = { languageCode: 'en', languageName: 'English', vss_id: '.en' };
  const track = new CaptionTrack({ ...args, url: '/a' });
  expect(String(track)).toBe('en: English - .en');
  expect(track.equals(new CaptionTrack({ ...args, url: '/b' }))).toBe(true);
  expect(track.equals(new CaptionTrack({ ...args, name: 'Songs' }))).toBe(false);
  expect(track.equals(null)).toBe(false);
});

test('automatic captions are labelled once', () => {
  const args = { languageCode: 'en', kind: 'asr', translationLanguage: { languageCode: 'de', languageName: 'German' } };
  // The opening parenthesis in the name keeps a second label from being added. Without one, the
  // label comes from the message table, so the second check matches a pattern.
  const labelled = new CaptionTrack({ ...args, languageName: 'English (auto-generated)' });
  expect(labelled.getCaptionDisplayName()).toBe('English (auto-generated) >> German');
  expect(new CaptionTrack({ ...args, languageName: 'English' }).getCaptionDisplayName()).toMatch(
    /^English \(.+\) >> German$/,
  );
});

test('a track needs its language and that of its translation', () => {
  expect(new CaptionTrack({}).isValid()).toBe(false);
  expect(new CaptionTrack({ languageCode: 'en' }).isValid()).toBe(true);
  expect(new CaptionTrack({ languageCode: 'en', translationLanguage: {} }).isValid()).toBe(false);
});
