import { Disposable } from '../../../../base/events/disposable';
import { ListenerGroup } from '../../../../base/events/listener-group';
import { getFlagIgnoreCase } from '../../../boolean-flags';
import type { AdBreakSource } from '../../model/ad-break-schedule';
import type { VastAd } from '../../model/vast-ad';
import type { AdBreakAnswerEvent, AdsLoader } from '../../requests/ads-loader';
import { getPlayedAds } from '../create-ads-manager';

/** While the ads of this many sources wait or play, no further source is asked. */
const MAX_WAITING = 2;

interface AdBreakAnswer {
  readonly source: AdBreakSource;
  /** The ads that will play. All others are left out, so that the first ad here is also the first one shown. */
  readonly ads: readonly VastAd[];
  /** True if the ad server has reserved the place, but deliberately left it empty. */
  readonly isLeftEmpty: boolean;
}

/** Requests ads from a break's sources, one after the other. The ads of the first source play first. */
export class AdBreakAnswers extends Disposable {
  private answers: AdBreakAnswer[] = [];
  /** Index of the answer whose ads play now, or next. */
  private index = 0;
  private askedCount = 0;
  private awaitedSource: AdBreakSource | undefined;
  private giveUpRequest = () => {};
  private readonly loaderEvents = this.registerDisposable(new ListenerGroup(this));

  constructor(
    private readonly sources: readonly AdBreakSource[],
    private readonly loader: AdsLoader,
    /** Called when a source has answered, with or without ads. */
    private readonly onAnswer: (hasFailed: boolean) => void,
  ) {
    super();
  }

  /** Asks the next source for ads, unless another one hasn't answered yet. */
  askNextSource(): void {
    if (this.awaitedSource || !this.hasSourceLeft()) return;
    const source = this.sources[this.askedCount];
    this.awaitedSource = source;
    this.loaderEvents.listen(this.loader, ['adsLoaderSdkAdLoaded', 'adsLoaderSdkAdError'], this.onLoaderAnswer);
    this.giveUpRequest = this.loader.requestAdsForBreak(source.request, source);
  }

  /** Keeps the ads that the source has returned. Ignores answers for other breaks, which use the same loader. */
  private onLoaderAnswer({ ads, error, source }: AdBreakAnswerEvent): void {
    if (source !== this.awaitedSource) return;
    this.awaitedSource = undefined;
    this.loaderEvents.removeAll();
    this.askedCount++;
    for (const ad of ads) {
      if (source.breakType) ad.breakTypeOverride = source.breakType;
      if (source.isBumper) ad.companionsAllowed = false;
    }
    if (ads.length > 0) {
      const isLeftEmpty = getFlagIgnoreCase(ads[0].getMergedAdParameters(), 'rm');
      this.answers.push({ source, ads: getPlayedAds(ads), isLeftEmpty });
    }
    this.onAnswer(error !== undefined);
  }

  hasSourceLeft(): boolean {
    return this.askedCount < this.sources.length;
  }

  /**
   * Whether enough ads are waiting. Bumpers (clips that announce ads) aren't enough: the announced ads may still come.
   */
  hasEnough(): boolean {
    const waiting = this.answers.slice(this.index);
    return waiting.length >= MAX_WAITING && waiting.some(({ source }) => !source.isBumper);
  }

  isEmpty(): boolean {
    return this.answers.length === 0;
  }

  dropLoneBumpers(): void {
    if (this.answers.every(({ source }) => source.isBumper)) {
      this.answers = this.answers.filter(({ source }) => source.showBumper);
    }
  }

  /** Returns the ads that play now, or next. */
  getCurrentAds(): readonly VastAd[] {
    return this.answers[this.index]?.ads ?? [];
  }

  isCurrentPlayable(): boolean {
    return this.answers[this.index]?.isLeftEmpty === false;
  }

  advance(): void {
    this.index++;
  }

  /**
   * Sets the ad's number in the break, and the number of all ads in the break. A source that hasn't answered yet counts
   * as one ad.
   */
  numberAd({ podInfo }: VastAd): void {
    const countAds = (answers: readonly AdBreakAnswer[]) => answers.reduce((sum, { ads }) => sum + ads.length, 0);
    podInfo.totalAds = countAds(this.answers) + this.sources.length - this.askedCount;
    podInfo.position = countAds(this.answers.slice(0, this.index)) + podInfo.positionInList;
  }

  protected override releaseResources(): void {
    this.giveUpRequest();
    super.releaseResources();
  }
}
