/*
 * Collects the ad network's texts, flags and UI settings into one extension, together with its
 * tracking addresses. The settings take the longest path: the configurations are tried in order, a
 * `context` element switches reading on or off, and `params` elements then fill one settings
 * object through `uiParamReaders`. If no configuration fits, the defaults of
 * `ContextualAdUiSettings` apply.
 */
import { type ContextualAdExtension, ContextualAdUiSettings, createExtension } from '../model/vast-extensions';
import {
  type ElementReaders,
  getChildrenNamed,
  getLastChildNamed,
  getLowerCaseAttribute,
  readChildren,
  refuseElement,
} from './element-readers';
import { parseCustomTracking } from './tracking-lists';
import { parseBooleanText, readText } from './vast-values';

/** Reads the data that the contextual ad network sends with its ads. */
export function parseContextualAdExtension(extension: Element): ContextualAdExtension {
  const getText = (name: string) => {
    const element = getLastChildNamed(extension, name);
    return element && readText(element);
  };
  // Each child counts as an event, whatever its name.
  const checkedEvents = Array.from(getLastChildNamed(extension, 'CheckedEvents')?.children ?? []);
  const pharma = getLastChildNamed(extension, 'is_pharma');
  const fields = {
    attributionText: getText('AttributionText'),
    attributionUrl: getText('AttributionUrl'),
    conversionUrl: getText('ConversionUrl'),
    visibleUrl: getText('VisibleUrl'),
    uiSettings: parseContextualUi(getLastChildNamed(extension, 'UI')) ?? new ContextualAdUiSettings(),
    showsAnnotations: parseBooleanText(getText('ShowZuvioAnnotations'), false),
    isPharma: parseBooleanText(pharma?.getAttribute('bool'), false),
  };
  // An event without an id stays in the list as null. Ids are in lower case, so anything compared
  // with them must be too.
  const checkedEventIds = checkedEvents.map((event) => getLowerCaseAttribute(event, 'id'));
  return createExtension(fields, parseCustomTracking(extension), checkedEventIds);
}

/** Returns the settings for the ad's UI, from the first configuration that has any. */
function parseContextualUi(ui: Element | undefined): ContextualAdUiSettings | undefined {
  if (!ui) return undefined;
  // Reads nothing, since `config` has no reader: this pass only throws if the UI has another kind
  // of child, before any configuration is used.
  readChildren(ui, ui, { config: null }, refuseElement);
  for (const config of getChildrenNamed(ui, 'config')) {
    const settings = parseContextualUiConfig(config);
    if (settings) return settings;
  }
  return undefined;
}

/** Reads the settings for the context "default". Those for other contexts aren't meant for the toolkit. */
function parseContextualUiConfig(config: Element): ContextualAdUiSettings | undefined {
  // The order of the children matters. `params` before the "default" context are skipped, and a
  // later context discards what was collected: "default", params, "other" returns undefined, while
  // a second "default" starts again from the defaults.
  let settings: ContextualAdUiSettings | undefined;
  for (const child of Array.from(config.children)) {
    if (child.tagName === 'context') {
      settings = child.getAttribute('data') === 'default' ? new ContextualAdUiSettings() : undefined;
    } else if (child.tagName === 'params' && settings) {
      // Several `params` elements add to the same settings. Unknown parameters are passed over, as
      // no handler for them is given.
      readChildren(child, settings, uiParamReaders);
    }
  }
  return settings;
}

const uiParamReaders: ElementReaders<ContextualAdUiSettings> = {
  attribution_url: onValue((value, settings) => {
    settings.attributionUrl = value;
  }),
  attribution_text: onValue((value, settings) => {
    settings.attributionText = value;
  }),
  signals: onValue((value, settings) => {
    // Digits at the start are enough: "12x" gives 12, and a text without a leading number gives 0.
    settings.signals = Number.parseInt(value, 10) || 0;
  }),
  audio_muted_on_start: onValue((value, settings) => {
    settings.isAudioMutedOnStart = parseBooleanText(value, false);
  }),
};

/** Creates a reader that passes on the value of an element's first attribute, whatever the attribute's name. */
function onValue(apply: (value: string, settings: ContextualAdUiSettings) => void) {
  return (param: Element, settings: ContextualAdUiSettings) => {
    // A parameter without attributes leaves the default in place.
    if (param.attributes.length > 0) apply(param.attributes[0].value, settings);
  };
}
