/*
 * Checks how `UserPrefs` fills the page's shared preferences from a cookie, writes them out again
 * and refuses keys or values. The preferences outlive each instance, so they are cleared before
 * each test.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { getPrefsFlagWord, setPrefsFlagWord, UserPrefs } from './user-preferences';

function openWithCookie(value: string): UserPrefs {
  vi.spyOn(document, 'cookie', 'get').mockReturnValueOnce(`other=1; PREF=${value}`);
  return new UserPrefs();
}

describe('UserPrefs', () => {
  beforeEach(() => new UserPrefs().clear());

  test('reads the cookie; an entry that cannot be decoded is skipped alone', () => {
    // `ab=` and `noValue` give no text, so they are left out like the entry that cannot be
    // decoded.
    const prefs = openWithCookie('al=en&f4=4000000&ab=&bad=%E0%A4%A&hl=a%26b%3Dc&noValue');
    expect(prefs.dump()).toBe('al=en&f4=4000000&hl=a%26b%3Dc');
    expect(prefs.get('hl')).toBe('a&b=c');
    // `f06` is not a flag key, because a flag key's number cannot start with 0.
    expect([prefs.get('zz'), prefs.get('zz', 'x'), prefs.get('f06', 'y')]).toEqual(['', 'x', 'y']);
    // Flag words are hexadecimal: 4000000 is 4 * 16 ** 6, which is 2 ** 26.
    expect(getPrefsFlagWord('f4')).toBe(2 ** 26);
    setPrefsFlagWord('f4', 0);
    expect(getPrefsFlagWord('f4')).toBeNull();
  });

  test('refuses keys of another form and absent values', () => {
    const prefs = new UserPrefs();
    expect(() => prefs.get('a-b')).toThrow('ExpectedRegexMismatch: a-b');
    expect(() => prefs.set('f4', 1)).toThrow('ExpectedRegexMatch: f4');
    expect(() => prefs.set('al', null)).toThrow('ExpectedNotNull');
  });
});
