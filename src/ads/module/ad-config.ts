import { getVideoIdFromArgs, type PlayerArgs } from '../../videodata/argument-parsers';
import type { PlayerConfig } from '../../videodata/player-config';
import { parseBooleanFlag } from '../boolean-flags';
import { hasVideoAdUi } from './video-ads-container';

const NO_CAP = -1;

/** When the video fades out before an ad and in after it. In milliseconds, the starts relative to the break's time. */
export interface FadeTimes {
  readonly fadeOutStart: number;
  readonly fadeOutDuration: number;
  readonly fadeInStart: number;
  readonly fadeInDuration: number;
}

/** The ad settings in the arguments of one video. */
export class AdConfig {
  /** Whether the player is on the service's page for phones. */
  readonly isTorvik = this.config.isMobile;
  /** Whether the player is on the service's page for TVs. */
  readonly isLorvan = this.config.isTvClient();
  /** The service's pages for phones and TVs have no room for ads over or beside the video. */
  readonly noOverlays = this.isTorvik || this.isLorvan;
  readonly isHouseBrandPlayer = this.config.isHouseBrandPlayer;
  readonly useVideoAdUi = hasVideoAdUi(this.config);

  readonly isLiveStream = String(this.args.livestream) === '1';
  readonly instream = this.readFlag('instream');
  /** Allows ads that can be skipped. */
  readonly paxon = this.readFlag('paxon');
  readonly tapwell = this.readFlag('tpwl');
  readonly rondel = Number.parseInt(String(this.args.tpas_ad_type_id), 10) === 1;
  readonly forcedAd = this.readFlag('forced_ad');
  /**
   * Allows overlays and companions (ads beside the player) from all ad servers. Those of Rondel, an ad server outside
   * the service, don't need this flag.
   */
  readonly sffb = this.readFlag('sffb');
  /** Allows a shelf of products beside the player. */
  readonly pla = Boolean(this.args.pla);
  readonly zelt = this.readFlag('zelt') && !this.noOverlays;
  readonly invideo = this.readFlag('invideo') && !this.noOverlays;
  /** Allows ads in the slot beside the player. */
  readonly mpu = this.readFlag('mpu') && !this.noOverlays;
  /** Allows ads of the contextual ad network: in place of the video and, with `sffb`, also beside the player. */
  private readonly morv = this.readFlag('morv');
  readonly zeltSkippableInstream = this.morv && this.paxon;
  readonly zeltStandardInstream = this.morv && this.instream && !this.readFlag('no_zelt_instream');
  readonly zeltCompanion = this.zelt || (this.morv && this.sffb);

  // Where the ads come from
  readonly adTag = this.readText('ad_tag');
  readonly zeltAdTag = this.readText('zelt_ad_tag');
  readonly zeltInvideoAdTag = this.readText('zelt_invideo_ad_tag');
  readonly rondelAdTag = this.readText('rondel_ad_tag');
  readonly forceAdType = this.readText('force_ad_type');
  readonly forceAdUrl = this.readText('force_ad_url');
  /** The video's whole ad schedule, as XML. */
  readonly vmap = this.readText('vmap');
  /** Ids of the experiments that the contextual ad network runs. */
  readonly contextualExperimentIds = this.readText('brulet_experiment_id');
  /** The answer to the first ad request, if the service has already sent that request itself. */
  private prefetchedResponse = this.readText('server_prefetched_vast');
  readonly surveyCreativeData = this.args.surveyCreativeData;

  // Viewer and video, as described to the Rondel server
  readonly contentVideoId = getVideoIdFromArgs(this.args);
  readonly adAge = Number.parseInt(String(this.args.ad_age), 10);
  readonly gender = ['m', 'f'].find((gender) => gender === this.args.ad_gender);
  readonly dbp = this.readText('dbp');
  readonly adLanguage = this.readText('ad_language_iso639_2');
  readonly tpasVideoId = this.readText('tpas_video_id');
  readonly tpasPartnerId = this.readText('tpas_partner_id');

  /** Times of the breaks in seconds, separated by commas: 0 before the video, -1 after it. */
  readonly adSlots = this.readText('ad_slots');
  /** Times of additional breaks in seconds, separated by commas. Their ads don't replace those of the other breaks. */
  readonly independentBreakOffsets = this.readText('independent_break_offsets');
  /** How many ads may be loaded before their breaks are reached. */
  readonly midrollPrefetchSize = this.readNumber('midroll_prefetch_size');
  readonly adTest = Boolean(this.args.adtest);
  readonly excludedAds = this.readText('excluded_ads');
  readonly adDevice = this.args.ad_device ? this.readNumber('ad_device') : undefined;
  readonly shortform = this.readFlag('shortform');
  readonly tagForChildDirected = this.readFlag('tag_for_child_directed');
  readonly showContentThumbnail =
    typeof this.args.show_content_thumbnail === 'boolean' ? this.args.show_content_thumbnail : true;
  /** Minimum of seconds between two breaks in or after the video. Values up to 0 mean no minimum. */
  readonly midrollFreqCap = this.readFrequencyCap();
  /**
   * When the video fades out and in at its breaks. Undefined if it doesn't fade, or if the player can't set its volume.
   */
  readonly fadeTimes: FadeTimes | undefined =
    this.args.apply_fade_on_midrolls && (this.instream || this.paxon) && !this.config.usesMediaVolume
      ? {
          fadeOutStart: this.readNumber('fade_out_start_milliseconds'),
          fadeOutDuration: this.readNumber('fade_out_duration_milliseconds'),
          fadeInStart: this.readNumber('fade_in_start_milliseconds'),
          fadeInDuration: this.readNumber('fade_in_duration_milliseconds'),
        }
      : undefined;
  /** Settings for the parts of the ad UI. */
  readonly adUxConfig = parseJson(this.args.serialized_ad_ux_config);

  constructor(
    private readonly config: PlayerConfig,
    private readonly args: PlayerArgs,
  ) {}

  private readFlag(name: string): boolean {
    return parseBooleanFlag(this.args[name]);
  }

  private readText(name: string): string | undefined {
    const value = this.args[name];
    return value ? String(value) : undefined;
  }

  private readNumber(name: string): number {
    return Number.parseInt(String(this.args[name]), 10) || 0;
  }

  private readFrequencyCap(): number {
    const isServersTask = this.config.experiments.isEnabled('disable_client_side_midroll_freq_capping');
    if (isServersTask && !this.noOverlays) return NO_CAP;
    const seconds = Number.parseInt(String(this.args.midroll_freqcap), 10);
    return Number.isNaN(seconds) ? NO_CAP : seconds;
  }

  /** Returns the answer that the service has already requested, but only once: it answers a single request. */
  takePrefetchedResponse(): string | undefined {
    const response = this.prefetchedResponse;
    this.prefetchedResponse = undefined;
    return response;
  }

  /** Lists the allowed formats by the service's codes, each of which names ad system, kind and variant. */
  buildAllowedAdFormats(): string {
    const formats: [code: string, isAllowed: boolean][] = [
      ['4_2', this.rondel && this.instream],
      ['1_2', this.tapwell && this.instream],
      ['1_2_1', this.tapwell && this.paxon],
      ['1_1', this.tapwell && this.invideo],
      ['1_3', this.tapwell && this.mpu],
      ['2_2_1', this.zeltSkippableInstream],
      ['2_2', this.zeltStandardInstream],
      ['2_1', this.zelt],
      ['2_3', this.zeltCompanion],
      ['14_14', this.pla],
    ];
    return formats
      .filter(([, isAllowed]) => isAllowed)
      .map(([code]) => code)
      .join();
  }

  /** Returns the settings for pages that read the option "addata". */
  describe(): Record<string, unknown> {
    return {
      adTag: this.adTag,
      adTest: this.adTest,
      forceAdType: this.forceAdType,
      isZeltSkippableInstreamEnabled: this.zeltSkippableInstream,
      isZeltStandardInstreamEnabled: this.zeltStandardInstream,
      isTorvik: this.isTorvik,
      isTapwellEnabled: this.tapwell,
      isForcedAd: this.forcedAd,
      isRondelEnabled: this.rondel,
      isHouseBrandPlayer: this.isHouseBrandPlayer,
      isLorvan: this.isLorvan,
      isShortform: this.shortform,
      tagForChildDirected: this.tagForChildDirected,
    };
  }
}

function parseJson(text: unknown): unknown {
  try {
    return text ? JSON.parse(String(text)) : undefined;
  } catch {
    return undefined;
  }
}
