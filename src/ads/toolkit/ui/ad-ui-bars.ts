/*
 * Decides which parts of an ad's bars are visible and fills in their texts, from the ad's
 * configuration, the shared settings and what callers report. Setters for the title, the channel
 * and the advertiser's link first change the configuration or a field and then run the visibility
 * update, which works everything out again from that state. The time methods are meant for
 * repeated calls and write just texts, widths and one class. Parts that a template lacks are
 * skipped.
 */
import { addElementClass, setElementClass } from '../../../base/dom/element-classes';
import { MAX_SHOWN_LENGTH } from '../../../base/dom/html-text';
import { EventDispatcher } from '../../../base/events/event-dispatcher';
import { translateMessage } from '../../../base/page/message-table';
import { formatSecondsAsClock } from '../core/clock-text';
import { adsSdkSettings, getAdsSdkFlags } from '../core/settings';
import { sanitizeTemplateMediaUrl } from '../core/templates';
import { type AdUiConfig, getMessageField, getUxSettings, UxPart } from './ad-ui-config';
import { type AdUiVariant, formatAdCounterText } from './overlay-templates';
import { setElementShown } from './template-parts';

/** The title is always visible for this many seconds before the ad's end. */
const FINAL_SECONDS = 5;

/** The elements of the ad UI by name. Some templates lack a few of them. */
export type AdUiParts = Readonly<Partial<Record<string, HTMLElement>>>;

/** The bars above and below an ad, with its texts, links and time. Raises "videoShareShown". */
export class AdUiBars extends EventDispatcher {
  /**
   * Set once by `setAdStarted`. Outside the service player it can hold back the "learn more"
   * button until then.
   */
  private hasStarted = false;
  /**
   * Becomes true when a text for the advertiser's link is set, even an empty one. Until then that
   * link stays hidden.
   */
  private leadsToAdvertiser = false;

  constructor(
    private readonly config: AdUiConfig,
    private readonly variant: AdUiVariant,
    private readonly parts: AdUiParts,
    private readonly durationMs: number,
  ) {
    super();
  }

  // Visibility

  private hasTopBarControls(): boolean {
    const { minTopBarDurationMs, showTopBarControls } = this.config;
    // The ad must be strictly longer than the minimum: with 6000, an ad of 6000 ms has no controls
    // and one of 6001 ms has them. A duration of 0 is let through too.
    return showTopBarControls && (this.durationMs > minTopBarDurationMs || this.durationMs === 0);
  }

  updateAdUiVisibility(): void {
    const { config, parts } = this;
    // The title stands for the whole top bar. A template without it skips the update, which relies
    // on the bar being there.
    if (parts.videoAdUiTitle) this.updateTopBar();
    setElementShown(parts.videoAdUiAttributionContainer, config.showAttribution);
    setElementShown(parts.videoAdUiAttributionIconContainer, config.showAttributionIcon);
    setElementShown(parts.videoAdUiProgress, config.showProgressBar && config.showCountdown);
    // The ad server's settings can hide the advertiser's link, but they count just in service
    // player mode.
    const hidesAdvertiser =
      adsSdkSettings.servicePlayerMode && getMessageField(getUxSettings(config, UxPart.VideoAdUi), 1);
    setElementShown(parts.videoAdUiVisitAdvertiserLink, this.leadsToAdvertiser && !hidesAdvertiser);
    this.updateLearnMoreVisibility();
  }

  private updateTopBar(): void {
    const { config, parts } = this;
    const hasControls = this.hasTopBarControls();
    const isShareShown = hasControls && config.showShare;
    const shown: readonly (readonly [name: string, isShown: boolean])[] = [
      ['videoAdUiTitle', config.showTitle],
      ['videoAdUiAuthorIcon', config.showAuthorIcon],
      ['videoAdUiAuthorName', config.showAuthorName],
    ];
    for (const [name, isShown] of shown) setElementShown(parts[name], hasControls && isShown);
    setElementShown(this.getShareControl(), isShareShown);
    // Raised on each update that shows the control, not just the first, so listeners can get it
    // several times for one ad.
    if (isShareShown) this.dispatchEvent('videoShareShown');
    setElementShown(parts.videoAdUiTopButtonInfo, false);
    setElementShown(parts.videoAdUiTopButtonWatchLater, false);
    const topBar = parts.videoAdUiTopBar!;
    if (getAdsSdkFlags().isEnabled('mweb_enable_video_ad_top_bar_fix')) addElementClass(topBar, 'videoAdUiTopBarFlex');
    // The bar stays if the configuration wants the "learn more" button, the title, the author's
    // icon or the author's name. The share control alone doesn't keep it visible.
    setElementShown(topBar, hasControls && (config.showLearnMore || shown.some(([, isShown]) => isShown)));
  }

  getShareControl(): HTMLElement | undefined {
    // Templates name this control differently, so the first name that exists is used.
    return this.parts.videoAdUiTopButtonShare ?? this.parts.videoAdUiShare;
  }

  /**
   * Shows the link to the advertiser: a button above the ad or, if that isn't possible, a text below it. Outside the
   * player, the button appears only when the ad starts.
   */
  private updateLearnMoreVisibility(): void {
    const { config, parts } = this;
    const { servicePlayerMode } = adsSdkSettings;
    // Needs all three: outside the service player, waiting switched on in the configuration, and
    // an ad that hasn't started.
    const waits = !servicePlayerMode && config.learnMoreWaitsForStart && !this.hasStarted;
    const isShown = this.hasTopBarControls() && config.showLearnMore && !waits;
    setElementShown(parts.videoAdUiLearnMore, isShown);
    // The text below the ad replaces the button, so the two are not shown together. Outside the
    // service player there is no such text.
    const hasText = servicePlayerMode && (config.learnMoreUi || this.leadsToAdvertiser);
    setElementShown(parts.videoAdUiLearnMoreText, hasText && !isShown);
  }

  setAdStarted(): void {
    this.hasStarted = true;
    // The start affects just this link, so the other parts needn't be worked out again.
    this.updateLearnMoreVisibility();
  }

  // Texts

  private setText(name: string, text: string): void {
    const part = this.parts[name];
    // Skips the write if the text is already there, which spares the page needless changes when
    // the time is updated often. Longer texts are cut to the limit.
    if (part && part.textContent !== text) part.textContent = text.slice(0, MAX_SHOWN_LENGTH);
  }

  setAdVideoTitle(title: string): void {
    // A blank title switches the title off. Changing the configuration is enough here, because the
    // update at the end reads it.
    this.config.showTitle = Boolean(title.trim());
    this.setText('videoAdUiTitle', title);
    // Setting a text replaces an element's whole content, so a template with a tooltip gets the
    // word there and its button is left alone.
    this.setText(
      this.parts.videoAdUiTopButtonShareTooltip ? 'videoAdUiTopButtonShareTooltip' : 'videoAdUiShare',
      translateMessage('Share'),
    );
    this.updateAdUiVisibility();
  }

  setAdChannel(authorName: string, iconUrl: string): void {
    const { config, parts } = this;
    config.showAuthorName = Boolean(authorName.trim());
    config.showAuthorIcon = Boolean(iconUrl.trim());
    this.setText('videoAdUiAuthorName', translateMessage('by {$userDisplayName}', { userDisplayName: authorName }));
    if (parts.videoAdUiAuthorIcon) {
      const image = document.createElement('img');
      image.className = 'videoAdUiAuthorIconImage';
      image.alt = authorName;
      image.src = sanitizeTemplateMediaUrl(iconUrl);
      // Empties the element first, so a second call replaces the icon instead of adding another.
      parts.videoAdUiAuthorIcon.textContent = '';
      parts.videoAdUiAuthorIcon.append(image);
      for (const name of ['Title', 'AuthorName']) {
        const part = parts[`videoAdUi${name}`];
        // Builds names such as videoAdUiTitle and the class videoAdUiTitleWithAuthorIcon. The
        // class is removed again if a later call has no icon.
        if (part) setElementClass(part, `videoAdUi${name}WithAuthorIcon`, config.showAuthorIcon);
      }
    }
    this.updateAdUiVisibility();
  }

  /** Sets the text of the link to the advertiser. An empty text selects the default text. */
  setVisitAdvertiserText(text: string): void {
    // Must be set before the visibility update below, which would otherwise keep the link hidden.
    this.leadsToAdvertiser = true;
    this.setText('videoAdUiVisitAdvertiserLinkText', text.trim() || this.config.visitAdvertiserText);
    this.updateAdUiVisibility();
  }

  // Time, in seconds

  showTime(time: number, duration: number, adPosition: number, totalAds: number): void {
    const { showCountdown, showTimeInAttribution } = this.config;
    const hasTime = showCountdown && showTimeInAttribution;
    // The clock shows the time left: 12 seconds into an ad of 30, it is made from 18. If the
    // countdown or its place in this text is switched off, the text is the same one that the
    // configuration holds before the time is known.
    const text = hasTime
      ? formatAdCounterText(this.formatTimeLeft(duration - time), adPosition, totalAds)
      : formatAdCounterText('', 0, 0);
    this.setText('videoAdUiAttribution', text);
  }

  private formatTimeLeft(seconds: number): string {
    const clock = formatSecondsAsClock(seconds);
    // The torvikUi switch wins over the variant. For a clock of "0:07", the three forms are " •
    // 0:07", " · 0:07" and ": (0:07)".
    if (this.config.torvikUi) return ` • ${clock}`;
    return this.variant === 'redesign2014q4' ? ` · ${clock}` : `: (${clock})`;
  }

  showProgress(time: number, bufferedTime: number, duration: number): void {
    const { videoAdUiBuffer, videoAdUiProgress, videoAdUiTopBar } = this.parts;
    // Widths are shares of the whole ad: 3 seconds of 12 give 25%. The buffer below uses the same
    // scale, so the two bars line up.
    if (videoAdUiProgress) videoAdUiProgress.style.width = `${(100 * time) / duration}%`;
    if (videoAdUiBuffer) videoAdUiBuffer.style.width = `${(100 * bufferedTime) / duration}%`;
    // For an ad of 30 seconds this begins just after second 25, since exactly 5 seconds left don't
    // count. The class isn't removed here, so the title stays visible even if the time jumps back.
    if (this.config.showTitle && videoAdUiTopBar && duration - time < FINAL_SECONDS) {
      addElementClass(videoAdUiTopBar, 'videoAdUiTopBarNoFade');
    }
  }
}
