import { flatMap } from '../../../base/values/flat-map';
import { createExtension, type MuteAdInfo, type WhyThisAdInfo } from '../model/vast-extensions';
import { getChildrenNamed, getLastChildNamed } from './element-readers';
import { parseCustomTracking } from './tracking-lists';
import { readText } from './vast-values';

/** Reads the texts for viewers who mute the ad. */
export function parseMuteExtension(extension: Element): MuteAdInfo | undefined {
  const texts = readConfigTexts(extension, 'mute_');
  if (!texts) return undefined;
  const fields = {
    goneText: texts.getLast('gone'),
    questionText: texts.getLast('question'),
    undoText: texts.getLast('undo'),
    hoverText: texts.getLast('hover_text'),
    surveyOptions: flatMap(
      getChildrenNamed(getLastChildNamed(extension, 'SurveyOptions'), 'SurveyOption'),
      parseOption,
    ),
  };
  return createExtension(fields, parseCustomTracking(extension));
}

/**
 * Reads a reason that viewers can choose when they mute the ad. Returns an empty list if its label or address is
 * missing.
 */
function parseOption(option: Element): { label: string; url: string }[] {
  const [label, url] = ['DisplayName', 'URL'].map((name) => {
    const element = getLastChildNamed(option, name);
    return element ? readText(element) : '';
  });
  return label && url ? [{ label, url }] : [];
}

/** Reads the reasons for which the ad is shown. Returns nothing if a text is missing that the dialog needs. */
export function parseWhyThisAdExtension(extension: Element): WhyThisAdInfo | undefined {
  const texts = readConfigTexts(extension, 'why_this_ad_');
  const [menuText, gotItText, left, hypertext, right] = [
    'menu',
    'got_it',
    'generic_message_left',
    'generic_message_hypertext',
    'generic_message_right',
  ].map((name) => texts?.getLast(name));
  if (!texts || [menuText, gotItText, left, hypertext, right].includes(undefined)) return undefined;
  const fields = {
    menuText: menuText!,
    gotItText: gotItText!,
    targetingReasonHeader: texts.getLast('targeting_reason_header') ?? '',
    targetingReasons: texts.getAll('targeting_reason'),
    genericMessageParts: [left!, hypertext!, right!] as const,
    controlText: texts.getLast('control'),
    learnMoreText: texts.getLast('learn_more'),
  };
  return createExtension(fields, parseCustomTracking(extension));
}

interface ConfigTexts {
  getAll(name: string): readonly string[];
  getLast(name: string): string | undefined;
}

/** Reads the extension's texts for the ad UI, by their names without the prefix. */
function readConfigTexts(extension: Element, prefix: string): ConfigTexts | undefined {
  const ui = getLastChildNamed(extension, 'UI');
  if (!ui) return undefined;
  const texts = new Map<string, string[]>();
  const params = flatMap(getChildrenNamed(ui, 'config'), (config) => getChildrenNamed(config, 'params'));
  for (const param of flatMap(params, ({ children }) => Array.from(children))) {
    const name = param.tagName.startsWith(prefix) ? param.tagName.slice(prefix.length) : param.tagName;
    const text = param.getAttribute('data') ?? readText(param);
    if (!texts.has(name)) texts.set(name, []);
    // The ad UI replaces the "|" by a link.
    texts.get(name)!.push(param.hasAttribute('learn_more') ? `${text}|` : text);
  }
  const getAll = (name: string) => texts.get(name) ?? [];
  return { getAll, getLast: (name) => getAll(name).slice(-1)[0] };
}
