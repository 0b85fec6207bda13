/*
 * Asks the service's data API about the ad's video and then about its channel, stores both answers
 * on the ad, and raises an event after each. `pushAdInfoCards()` is the way in. It passes the info
 * cards to the player at once, or only after the lookup if a card that links to the advertiser may
 * need the channel. The steps of the lookup run strictly in order, since the channel's id comes
 * from the video's answer, and the companions depend on both. After a wait, `assertWanted()`
 * throws if the object has been disposed, which ends the remaining steps.
 */
import { Disposable } from '../../../../base/events/disposable';
import { sendPromiseRequest } from '../../../../base/net/promise-requests';
import { addUrlParams } from '../../../../base/net/query-strings';
import { dataApiHost, dataApiKey, serviceProtocol } from '../../../../base/page/service-settings';
import { adsSdkSettings, getAdsSdkFlags } from '../../core/settings';
import { buildWebsiteActionsCompanion } from '../../creatives/card-companions';
import { ChannelInfo } from '../../model/channel-info';
import { fillEndcapWebsiteCard, qualifiesForVideoCardEndcap } from '../../model/end-cap';
import { fillWebsiteActionsCard, hasOnlyWebsiteCards } from '../../model/website-cards';
import { buildWebsiteCardInfoCardsXml, findCallToActionCard, hasCardsBesideDrawer } from './info-cards-xml';
import type { VideoAdPlayback } from './video-ad-playback';
import { VideoWallCompanion } from './video-wall-companion';

/**
 * Applies to each request separately, so video and channel together may take up to twice as long.
 */
const LOOKUP_TIMEOUT = 2000;

interface VideoList {
  readonly items?: readonly {
    readonly id?: string;
    readonly snippet?: { readonly title?: string; readonly channelId?: string };
    readonly status?: { readonly privacyStatus?: string };
    readonly statistics?: { readonly viewCount?: number | string };
  }[];
}

/** What the service's API returns about an ad that is one of its videos. */
export class AdVideoMetadata {
  readonly videoId: string | undefined;
  readonly title: string;
  readonly channelId: string;
  readonly isListed: boolean;
  /** -1 if unknown. */
  readonly viewCount: number;

  constructor({ items }: VideoList) {
    // An answer without items gives an undefined id, which `fetchAdMetadata()` then rejects
    // because it differs from the id asked for.
    const { id, snippet, statistics, status } = items?.[0] ?? {};
    this.videoId = id;
    this.title = snippet?.title ?? '';
    this.channelId = snippet?.channelId ?? '';
    // Only "unlisted" counts as not listed. A missing status or another value makes the video
    // listed.
    this.isListed = status?.privacyStatus !== 'unlisted';
    // The count may come as text: "7" becomes 7. A missing one becomes NaN, and so -1.
    const viewCount = Number(statistics?.viewCount);
    this.viewCount = Number.isNaN(viewCount) ? -1 : viewCount;
  }
}

const videoFields = ['id', 'snippet/title', 'snippet/channelId', 'status/privacyStatus', 'statistics/viewCount'];
const channelFields = [
  'id',
  'snippet/title',
  'snippet/thumbnails/default/url',
  'statistics/videoCount',
  'brandingSettings/image/bannerImageUrl',
];

const lookUpVideoMetadata = async (id: string) =>
  new AdVideoMetadata(await sendDataApiRequest('videos', id, 'snippet,status,statistics', videoFields));

const lookUpChannelMetadata = async (id: string) =>
  new ChannelInfo(await sendDataApiRequest('channels', id, 'snippet,statistics,brandingSettings', channelFields));

async function sendDataApiRequest(kind: string, id: string, part: string, fields: readonly string[]): Promise<object> {
  // The field names are relative to an item, so they get a prefix here: "id" and "snippet/title"
  // become "items/id,items/snippet/title".
  const url = addUrlParams(`${serviceProtocol}://${dataApiHost}/zuvio/v3/${kind}`, {
    id,
    part,
    fields: fields.map((field) => `items/${field}`).join(),
    key: dataApiKey,
  });
  const { responseText } = await sendPromiseRequest(url, { format: 'RAW', timeout: LOOKUP_TIMEOUT });
  // A blank response is read as an empty object, but malformed JSON throws and so rejects the
  // lookup.
  return JSON.parse(responseText || '{}');
}

/** For ads that are videos of the service: looks up title and channel, and completes the ad's cards and companions. */
export class AdVideoLookup extends Disposable {
  constructor(private readonly playback: VideoAdPlayback) {
    super();
  }

  /** Whether a card with a link to the advertiser's site is shown while the ad plays. */
  appliesWebsiteActionCta(): boolean {
    const { ad } = this.playback;
    const isHeldBack = getAdsSdkFlags().isEnabled('website_actions_holdback');
    if (isHeldBack || !adsSdkSettings.servicePlayerMode || !ad.isSkippableInstreamAd()) return false;
    return findCallToActionCard(ad) !== undefined;
  }

  /** Passes the ad's cards to the player. If title or channel can't be looked up, the cards are shown without them. */
  async pushAdInfoCards(): Promise<void> {
    const { ad, adUi, manager } = this.playback;
    const { serviceVideoId } = ad;
    if (!serviceVideoId) return;
    const isLookedUp = adUi ? adUi.config.lookUpAdMetadata : manager.renderingSettings.prepareAdInfo;
    // Such a card can take its headline and icon from the channel, so it is held back until the
    // channel is there. In other cases the cards don't depend on the lookup, which then only
    // serves the ad UI, the events and the companions.
    const waitsForChannel = isLookedUp && this.appliesWebsiteActionCta();
    if (!waitsForChannel) this.sendInfoCardsToPlayer();
    if (!isLookedUp) return;
    try {
      const channel = await this.fetchAdMetadata(serviceVideoId);
      if (waitsForChannel) this.sendInfoCardsToPlayer(channel);
    } catch {}
  }

  /**
   * Looks up the ad's title and channel, and returns the channel. Throws if the ad has ended before the answer comes.
   */
  private async fetchAdMetadata(videoId: string): Promise<ChannelInfo | undefined> {
    const video = await lookUpVideoMetadata(videoId);
    this.assertWanted(video.videoId === videoId);
    this.applyVideoMetadata(video);
    const channel = await this.lookUpChannel(video);
    this.assertWanted();
    this.applyChannelMetadata(video, channel);
    // Checked again although nothing was awaited, because a listener of the event just raised may
    // have disposed this object. The next step may register a new companion on it.
    this.assertWanted();
    this.addWebsiteActionCompanions(video, channel);
    return channel;
  }

  private assertWanted(isAnswered = true): void {
    if (!isAnswered || this.isDisposed()) throw new Error('The answer is for another ad.');
  }

  private applyVideoMetadata(video: AdVideoMetadata): void {
    const { ad, adUi, manager } = this.playback;
    if (video.isListed) adUi?.setAdVideoTitle(video.title);
    // Set before the event, so that listeners find the new data on the ad. This also happens for
    // an unlisted video, whose title is merely kept out of the ad UI.
    ad.videoMetadata = video;
    manager.dispatchAdEvent('zuvioVideoMetadata');
  }

  private async lookUpChannel({ channelId, isListed }: AdVideoMetadata): Promise<ChannelInfo | undefined> {
    // The channel of an unlisted video is requested only if the ad has nothing but website cards.
    // It may then fill these cards, but isn't shown in the ad UI.
    const isWanted = channelId && (isListed || hasOnlyWebsiteCards(this.playback.ad));
    return isWanted ? lookUpChannelMetadata(channelId) : undefined;
  }

  private applyChannelMetadata({ isListed }: AdVideoMetadata, channel: ChannelInfo | undefined): void {
    const { ad, adUi, manager } = this.playback;
    // With an ad UI, a listed video must have a channel. Otherwise this throws, and neither the
    // event nor the companions follow.
    if (isListed && adUi) this.assertWanted(channel !== undefined);
    if (isListed && channel) adUi?.setAdChannel(channel.authorName ?? '', channel.channelIconThumbnailUrl ?? '');
    ad.channelInfo = channel;
    manager.dispatchAdEvent('zuvioChannelMetadata');
  }

  private addWebsiteActionCompanions(video: AdVideoMetadata, channel: ChannelInfo | undefined): void {
    const { ad, adUi } = this.playback;
    const isHeldBack = getAdsSdkFlags().isEnabled('website_actions_holdback');
    const takesWebsiteCards = !isHeldBack && ad.isSkippableInstreamAd();
    // Comes before the check for a channel, because a card with its own text and picture needs
    // none.
    if (takesWebsiteCards && adsSdkSettings.servicePlayerMode) this.addWebsiteActionsCompanion(channel);
    if (!channel) return;
    // Read only now, so that a companion just made from the website card counts, and no video wall
    // is added beside it.
    const hasCompanion = ad.companionEntries.length > 0 || ad.playerRenderer;
    if (adUi && adsSdkSettings.servicePlayerMode && video.isListed && channel.channelId && !hasCompanion) {
      this.registerDisposable(new VideoWallCompanion(this.playback, channel.channelId));
    }
    // An ad that already qualifies for a card after its video keeps what it has.
    if (takesWebsiteCards && !qualifiesForVideoCardEndcap(ad)) fillEndcapWebsiteCard(ad, channel);
  }

  /** Makes a companion from the ad's website card. The channel is only needed if the card lacks a text or a picture. */
  private addWebsiteActionsCompanion(channel: ChannelInfo | undefined): void {
    const { ad, manager } = this.playback;
    // Prevents a second companion if the first entry already came from the toolkit.
    if (ad.companionEntries[0]?.builtByToolkit) return;
    const card = fillWebsiteActionsCard(ad, channel);
    if (!card) return;
    buildWebsiteActionsCompanion(ad, [card]);
    manager.showCompanions();
  }

  private sendInfoCardsToPlayer(channel?: ChannelInfo): void {
    const { ad, player } = this.playback;
    const { InfoCards, InfoCardsTracking } = ad.extensions;
    const hasCallToAction = this.appliesWebsiteActionCta();
    let cardsXml = hasCardsBesideDrawer(ad) ? (InfoCards?.xml ?? '') : '';
    // Replaces the ad's own cards, rather than adding to them, once the channel is known.
    if (hasCallToAction && channel) cardsXml = buildWebsiteCardInfoCardsXml(ad, channel);
    const trackingXml = InfoCardsTracking?.xml;
    // If an ad has a card with a link to the advertiser, the player waits for its cards. So it gets at least a blank
    // text.
    if (!cardsXml && !trackingXml && hasCallToAction) cardsXml = ' ';
    // No cards are passed as undefined, but the blank text above is truthy and gets through. The
    // id is present because `pushAdInfoCards()` returns early without one.
    player.addInfoCardXml(ad.serviceVideoId!, cardsXml || undefined, trackingXml);
  }
}
