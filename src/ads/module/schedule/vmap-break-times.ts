/*
 * Prepares the break times of a VMAP document before the toolkit gets it. A break that stands for
 * several times is replaced by one copy for each, with the macros in its ad addresses filled in,
 * and linear breaks that were already seen can be removed. Both steps change the document in
 * place. Expansion has to come first, since the placeholder "#1" can't be read as a time and its
 * break would be kept.
 */
import { serializeXml } from '../../../base/dom/xml-documents';
import { MAX_AD_BREAKS } from '../../../base/values/list-limits';

/** Characters that all copies of a break may have together. */
const MAX_COPIED_LENGTH = 3_000_000;

/**
 * Converts "1:30" or "00:00:05.5" to milliseconds. Returns undefined for names such as "start", and for invalid texts.
 */
export function parseVmapTimeOffset(text: string | null): number | undefined {
  // Null, an empty text, names and more than three parts all end here. A fraction is accepted only
  // after the last part.
  if (!text || !/^\d+(:\d+){0,2}(\.\d+)?$/.test(text)) return undefined;
  // Each step multiplies the value so far by 60: "01:30" gives 1, then 60 + 30 = 90, and so 90,000
  // ms.
  return 1000 * text.split(':').reduce((value, part) => 60 * value + Number(part), 0);
}

/**
 * Takes milliseconds and always writes the hours and three decimals, so 5500 becomes
 * "00:00:05.500".
 */
export function formatVmapTimeOffset(time: number): string {
  const pad = (value: number, length = 2) => String(value).padStart(length, '0');
  const seconds = Math.floor(time / 1000);
  const clock = [seconds / 3600, (seconds / 60) % 60, seconds % 60].map((value) => pad(Math.floor(value)));
  return `${clock.join(':')}.${pad(Math.round(time % 1000), 3)}`;
}

export function isLinearBreak(element: Element): boolean {
  // The attribute may be a list: "linear,nonlinear" counts as linear. Without the attribute, the
  // break counts as not linear.
  const types = element.getAttribute('breakType')?.split(',') ?? [];
  return types.some((type) => type.trim() === 'linear');
}

/** Removes all breaks up to `seenUntil` (in milliseconds) that would stop the video. */
export function removeSeenBreaks({ documentElement }: XMLDocument, seenUntil: number): void {
  // `children` is live, so the loop runs over a copy. Otherwise removing an element would make it
  // skip the next one.
  for (const element of Array.from(documentElement.children)) {
    const offset = element.getAttribute('timeOffset');
    const time = offset?.toLowerCase() === 'start' ? 0 : parseVmapTimeOffset(offset);
    // "end" has no time here, so a break after the video is kept whatever `seenUntil` is. A break
    // exactly at `seenUntil` is removed.
    if (time !== undefined && time <= seenUntil && isLinearBreak(element)) element.remove();
  }
}

/** The service sends one break with a list of times. Replaces it by one break for each time. */
export function expandVmapBreakTimes({ documentElement }: XMLDocument): void {
  const template = Array.from(documentElement.children).find((child) => child.getAttribute('timeOffset') === '#1');
  if (!template) return;
  // This must run before the length is measured and the copies are made, because it takes the list
  // of times out of the template. The copies then neither contain the list nor count it.
  const breakTimes = takeBreakTimes(template);
  // The quotient may be a fraction, which `slice` cuts off: 4.99 allows 4 copies.
  const maxCopies = Math.min(MAX_AD_BREAKS, MAX_COPIED_LENGTH / serializeXml(template).length);
  const copies = breakTimes.slice(0, maxCopies).map((offset, i) => cloneVmapBreakWithOffset(template, offset, i + 1));
  // The copies take the template's place, so the order among the other breaks is kept. An empty
  // list simply removes the template.
  template.replaceWith(...copies);
}

function takeBreakTimes(template: Element): string[] {
  const extensions = Array.from(template.children).find(({ tagName }) => tagName === 'vmap:Extensions');
  const list = Array.from(extensions?.children ?? []).find((child) => child.getAttribute('type') === 'ZVBreakTime');
  if (!list) throw new Error('An ad break without times.');
  // Removing the list only detaches it from the document, so its children can still be read below.
  list.remove();
  return Array.from(list.children).map((child) => child.getAttribute('timeOffset') ?? '');
}

function cloneVmapBreakWithOffset(template: Element, offset: string, index: number): Element {
  const isPostroll = offset === 'end';
  const time = isPostroll ? -1 : parseVmapTimeOffset(offset);
  // "start" and a missing time also throw, as only "end" is accepted as a name. One bad time among
  // those that are copied thus fails the whole expansion.
  if (time === undefined) throw new Error(`An ad break at ${offset}.`);
  const macros: Record<string, unknown> = {
    '[INDEX]': index,
    '[POSITION]': isPostroll ? 'post' : 'mid',
    '[START]': time,
    '[VEXAPOS]': isPostroll ? 'postroll' : 'midroll',
  };
  const copy = template.cloneNode(true) as Element;
  copy.setAttribute('timeOffset', offset);
  for (const uri of Array.from(copy.getElementsByTagName('VASTAdTagURI'))) {
    // A macro without a value in `macros` is put back unchanged, for others to fill in later.
    uri.textContent = (uri.textContent ?? '').replace(/\[[A-Z_]+\]/g, (macro) => String(macros[macro] ?? macro));
  }
  return copy;
}
