import { extractServiceBaseUrl } from '../base/net/trusted-urls';
import {
  houseBrandStyles,
  mainWebHost,
  stylesWithServiceLinks,
  trustedAdDomainPattern,
  trustedEmbedderPattern,
} from '../base/page/service-settings';
import { isAbsent, MAX_EMBED_URL_LENGTH, type PlayerArgs, parseBoolArg, parseStringArg } from './argument-parsers';
import { type ClientInfo, ConfigQuestions, type PageType } from './config-questions';
import { ExperimentFlags } from './experiment-flags';

const pageTypes: readonly PageType[] = [
  'adunit',
  'detailpage',
  'editpage',
  'embedded',
  'lorvan',
  'previewpage',
  'profilepage',
  'nubrel',
];

const clientKeys = [
  'cbrand',
  'cbr',
  'cbrver',
  'c',
  'cver',
  'ctheme',
  'cplayer',
  'cmodel',
  'cnetwork',
  'cos',
  'cosver',
  'cplatform',
];

/** Where the player is embedded, whether that page is trusted, and as which client the player reports. */
export abstract class PageContext extends ConfigQuestions {
  readonly cspNonce = parseStringArg('', this.args.csp_nonce);
  readonly experiments = new ExperimentFlags(this.args.fexp, this.args.fflags);
  readonly forcedExperiments = this.args.forced_experiments ? String(this.args.forced_experiments) : null;

  readonly pageUrl = readPageUrl();
  readonly ancestorOrigins: readonly string[] = Array.from(window.location.ancestorOrigins ?? []);
  readonly isEmbed = parseBoolArg(false, this.args.is_embed);
  /**
   * Address of the page around the player. Its host tells whether that page is trusted: some arguments are accepted
   * only from trusted pages.
   */
  readonly loaderUrl = this.isEmbed ? parseStringArg('', this.args.loaderUrl) : this.pageUrl;
  readonly isTrustedEmbedder = trustedEmbedderPattern.test(this.loaderUrl);
  readonly isTrustedAdDomain = trustedAdDomainPattern.test(this.loaderUrl);
  readonly isPrivateEmbed = parseBoolArg(false, this.args.privembed);
  readonly forceNewUi = parseBoolArg(false, this.args.forcenewui);
  readonly protocol = this.pageUrl.startsWith('http:') ? 'http' : 'https';
  readonly baseZvUrl =
    extractServiceBaseUrl(parseStringArg('', this.args.BASE_ZV_URL)) ||
    extractServiceBaseUrl(this.pageUrl) ||
    `${this.protocol}://${mainWebHost}/`;

  readonly pageType = this.choosePageType();
  readonly playerStyle = this.choosePlayerStyle();
  /** Whether the player is part of a product of the service's parent company (a "house brand"). */
  readonly isHouseBrandPlayer = houseBrandStyles.has(this.playerStyle ?? '');
  readonly hidesServiceLinks = this.isHouseBrandPlayer && !stylesWithServiceLinks.includes(this.playerStyle ?? '');
  readonly useNewInfoBar =
    this.forceNewUi ||
    (this.experiments.isEnabled('embed_new_info_bar') && this.isEmbeddedPage() && !this.isAdUnitPage());

  /** Name, version and platform of the client, sent with every request and report. */
  readonly clientInfo: ClientInfo = {
    c: 'web',
    cver: 'html5',
    cplayer: 'MONOVIEW',
    ...pickClientKeys(this.args),
  };
  readonly isOnServiceSite = this.experiments.isEnabled('player_preview_el_killswitch')
    ? this.loaderUrl.startsWith(this.baseZvUrl)
    : !this.isEmbed;
  /** Whether the player is as large as the window. */
  readonly fillsWindow = this.isEmbed;
  readonly embedUrl = this.isDetailPage()
    ? ''
    : (this.loaderUrl || parseStringArg('', this.args.post_message_origin)).slice(0, MAX_EMBED_URL_LENGTH);
  readonly widgetReferrer = parseStringArg('', this.args.widget_referrer);
  readonly statsNamespace = houseBrandStyles.get(this.playerStyle ?? '') ?? 'zv';
  readonly authUser = parseStringArg('', this.args.authuser);
  readonly embedCodeVersion = parseStringArg('', this.args.ecver);
  readonly embedConfig = parseStringArg('', this.args.embed_config);
  readonly pageId = parseStringArg('', this.args.pageid);

  private choosePageType(): PageType {
    const el = parseStringArg('', this.args.el);
    if (!el) return 'detailpage';
    if (el === 'adunit') return this.isEmbed ? 'embedded' : 'detailpage';
    if (el !== 'embedded' && !this.isTrustedEmbedder) return 'embedded';
    return pageTypes.find((type) => type === el) ?? 'detailpage';
  }

  /**
   * Returns the style that the page asks for, or null. Only trusted pages may ask for the style of a house-brand
   * product.
   */
  private choosePlayerStyle(): string | null {
    const style = parseStringArg('', this.args.ps);
    return !style || (houseBrandStyles.has(style) && !this.isTrustedEmbedder) ? null : style;
  }
}

/** Returns those arguments that describe the client. Absent ones are left out. */
export function pickClientKeys(args: PlayerArgs): Record<string, string> {
  const entries: Record<string, string> = {};
  for (const key of clientKeys) {
    if (!isAbsent(args[key])) entries[key] = String(args[key]);
  }
  return entries;
}

function readPageUrl(): string {
  try {
    return document.location.toString();
  } catch {
    return '';
  }
}
