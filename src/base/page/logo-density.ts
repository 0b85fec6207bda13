import { getPrefsFlagWord, setPrefsFlagWord, UserPrefs } from '../storage/user-preferences';

const flagWord = 'f4';
const highDensityFlag = 1 << 26;

/** Stores whether the screen has a high pixel density, so that the service's pages choose the matching logo. */
export function updateLogoDensity(): void {
  const isHighDensity = window.devicePixelRatio > 1;
  const { classList } = document.body;
  if (classList.contains('exp-invert-logo')) classList.toggle('inverted-hdpi', isHighDensity);

  const preferences = UserPrefs.getInstance();
  const word = getPrefsFlagWord(flagWord) ?? 0;
  if (Boolean(word & highDensityFlag) === isHighDensity) return;
  setPrefsFlagWord(flagWord, word + (isHighDensity ? highDensityFlag : -highDensityFlag));
  preferences.save();
}
