/*
 * Prepares the address and the data of a survey that runs as an ad's program. The two exported
 * functions don't depend on each other and keep no state; they read settings and flags at each
 * call. In service player mode, the data is parsed as XML, gets attributes and tracking elements
 * from the ad's extensions, and is turned back into text. As a last step, a text from the
 * rendering settings may replace the data of a survey page.
 */
import { parseXmlDocument, serializeXml } from '../../../../base/dom/xml-documents';
import { addUrlParams } from '../../../../base/net/query-strings';
import { surveyScriptPattern } from '../../../../base/page/ad-server-settings';
import { MAX_EVENT_PINGS } from '../../../../base/values/list-limits';
import { type AdsRenderingSettings, adsSdkSettings, getAdsSdkFlags } from '../../core/settings';
import { readUrlParams } from '../../core/url-params';
import type { VastAd } from '../../model/vast-ad';
import type { VastExtension, WhyThisAdInfo } from '../../model/vast-extensions';

/** Options of the survey page, by the experiment flag that selects them. */
const surveyOptions: Readonly<Record<string, string>> = {
  use_fast_fade_in_0s: 'ffi-0',
  use_fast_fade_in_1s: 'ffi-1',
  use_new_style: 'new',
  hide_preskip: 'nps',
  use_sound: 'snd',
  hide_progress_bar: 'npb',
  use_survey_skip_in_2s: 'skip-2',
  use_survey_skip_in_3s: 'skip-3',
  use_survey_skip_in_10s: 'skip-10',
  use_survey_skip_in_15s: 'skip-15',
  use_survey_skip_in_20s: 'skip-20',
  use_survey_length_15s: 'time-15',
  use_survey_length_45s: 'time-45',
  use_survey_skip_in_0s: 'sec-0',
  use_survey_length_unlimited: 'time-ul',
  hide_advertisement_text: 'nat',
  use_skip_survey_text: 'skip_survey',
  show_interstitial_white: 'intr-white',
  show_interstitial_blue: 'intr-blue',
  show_interstitial_for_3s: 'intr-time-3',
  show_interstitial_for_5s: 'intr-time-5',
  show_interstitial_close_icon: 'intr-close-icon',
  set_interstitial_survey_text: 'intr-txt-survey',
  set_interstitial_question_text: 'intr-txt-question',
  set_interstitial_start_button: 'intr-start-button',
  set_interstitial_advertisers_question_text: 'intr-txt-advertisers-question',
  set_interstitial_ads_question_text: 'intr-txt-ads-question',
};

/**
 * Each name serves both to look up the tracking addresses and as the tag of the elements that
 * carry them.
 */
const trackedSurveyEvents = [
  'interstitial_viewed',
  'interstitial_timed_out',
  'interstitial_start_clicked',
  'interstitial_dismissed',
  'survey_question_displayed',
];

/** Returns the English version of a survey page, with its options. Other addresses stay unchanged. */
export function localizeSurveyUrl(url: string, contentId: string): string {
  if (!surveyScriptPattern.test(url)) return url;
  // An empty `contentId` adds no member when it is spread, so `v` is then left out.
  const values = {
    ...(contentId && { v: contentId }),
    ...(adsSdkSettings.servicePlayerMode && { st: listSurveyOptions(readUrlParams(url).st) }),
  };
  // Only the first `.html` is replaced: `survey.html` becomes `survey_en.html`.
  return addUrlParams(url.replace('.html', '_en.html'), values);
}

function listSurveyOptions(known: unknown): string {
  const flags = getAdsSdkFlags();
  const asked = Object.keys(surveyOptions).filter((flag) => flags.isEnabled(flag));
  // Trimming matters if no options are known: splitting " zv" would otherwise give an empty first
  // option.
  const options = [...`${known ?? ''} zv`.trim().split(/\s+/), ...asked.map((flag) => surveyOptions[flag])];
  // The set drops repeated options and keeps the first place of each. With "nps new" known and the
  // flags for `new` and `snd` enabled, the result is "nps new zv snd".
  return [...new Set(options)].join(' ');
}

/**
 * Returns the data that the ad server has sent for the ad's program. A survey in the player also gets the reasons for
 * which it is shown.
 */
export function buildCreativeData(ad: VastAd, url: string, { surveyCreativeData }: AdsRenderingSettings): string {
  const sent = ad.selectedCreative?.rawAdParameters ?? '';
  const data = adsSdkSettings.servicePlayerMode ? completeCreativeData(ad, sent) : sent;
  // Holds the replacement text itself if the conditions are met. An empty or missing setting makes
  // it falsy, so the ad's own data is kept.
  const isReplaced = surveyScriptPattern.test(url) && data.includes('zv_override') && surveyCreativeData;
  return isReplaced ? surveyCreativeData : data;
}

/** Adds the survey's texts and tracking addresses to the data. Data that isn't XML stays unchanged. */
function completeCreativeData(ad: VastAd, data: string): string {
  const whyThisAd = ad.getExtension('why_this_ad', true);
  const survey = ad.getExtension('survey', true);
  // Returns before parsing if there is nothing to add, so the text isn't altered by being
  // serialized again.
  if (!data || (!whyThisAd && !survey)) return data;
  const document = parseXmlDocument(data);
  // Browsers report malformed XML by a `parsererror` element in the document, not by an exception.
  if (document.getElementsByTagName('parsererror').length > 0) return data;
  // The elements right below the root. If it has none, neither attributes nor tracking can be
  // added.
  const parts = Array.from(document.documentElement.children);
  if (whyThisAd) {
    const attributes = describeWhyThisAd(whyThisAd);
    for (const name of Object.keys(attributes)) {
      const value = attributes[name];
      // Skips missing texts, because `setAttribute` would write "undefined" as the value.
      if (value) for (const part of parts) part.setAttribute(name, value);
    }
  }
  // Unlike the attributes, which go to all parts, the tracking elements go into the first part
  // only.
  if (survey && parts.length > 0) addSurveyTracking(parts[0], survey);
  return serializeXml(document);
}

/** Returns the texts that explain why the survey is shown, as attributes. The survey page defines their names. */
function describeWhyThisAd(info: WhyThisAdInfo): Record<string, string | undefined> {
  const { genericMessageParts, gotItText, menuText, targetingReasonHeader, targetingReasons, trackingEvents } = info;
  // Without message parts, all three are undefined, and the caller leaves their attributes out.
  const [prefix, link, suffix] = genericMessageParts ?? [];
  if (!getAdsSdkFlags().isEnabled('enable_survey_ad_info_dialog')) {
    return { ad_settings_text_prefix: prefix, ad_settings_text_link: link, ad_settings_text_suffix: suffix };
  }
  // An attribute has room for one address, so just the first is taken. It is undefined if the
  // event has none.
  const getUrl = (event: string) => trackingEvents.getTrackingUrls(event)[0];
  // The dialog's title and reasons are left out together if the list of reasons is empty. The
  // message parts are joined without separators, so they must bring their own spaces.
  return {
    use_ad_info_dialog: 'true',
    ad_info_icon_hover_text: menuText,
    targeting_reasons_header: targetingReasonHeader,
    ...(targetingReasons.length > 0 && { dialog_title: menuText, targeting_reasons: JSON.stringify(targetingReasons) }),
    ad_settings_button_text: link,
    confirm_button_text: gotItText,
    wta_shown_tracking: getUrl('why_this_ad_url'),
    wta_afim_survey: getUrl('why_this_ad_afim_survey'),
    wta_closed_tracking: getUrl('why_this_ad_got_it'),
    wta_ad_settings_clicked_tracking: getUrl('why_this_ad_settings_url'),
    generic_message: genericMessageParts?.join(''),
  };
}

/**
 * Appends one element per address, with at most `MAX_EVENT_PINGS` for each event name.
 */
function addSurveyTracking(element: Element, { trackingEvents }: VastExtension): void {
  for (const name of trackedSurveyEvents) {
    for (const url of trackingEvents.getTrackingUrls(name).slice(0, MAX_EVENT_PINGS)) {
      // Takes the parent's namespace. Without it, an element inside a document with a default
      // namespace would be serialized with an empty `xmlns` and no longer match its neighbors.
      const tracking = element.ownerDocument.createElementNS(element.namespaceURI, name);
      // Set as text, so that an `&` in the address is escaped when the document is serialized.
      tracking.textContent = url;
      element.appendChild(tracking);
    }
  }
}
