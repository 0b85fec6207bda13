/**
 * Flattens the first item of a channel list response into five optional fields, each read once in
 * the constructor and passed on without conversion, so a video count stays a number or a string,
 * as it came.
 */
interface ChannelList {
  readonly items?: readonly {
    readonly id?: string;
    readonly snippet?: {
      readonly title?: string;
      readonly thumbnails?: { readonly default?: { readonly url?: string } };
    };
    readonly statistics?: { readonly videoCount?: number | string };
    readonly brandingSettings?: { readonly image?: { readonly bannerImageUrl?: string } };
  }[];
}

/** The channel of an ad that is a video of the service. */
export class ChannelInfo {
  readonly channelId: string | undefined;
  readonly authorName: string | undefined;
  readonly channelIconThumbnailUrl: string | undefined;
  readonly videoCount: number | string | undefined;
  readonly bannerImageUrl: string | undefined;

  /** Reads the service's response. Missing values are undefined. */
  constructor(response: ChannelList) {
    // Without a first item, the empty object stands in, so an absent or empty list leaves all
    // fields undefined instead of throwing.
    const { id, snippet, statistics, brandingSettings } = response.items?.[0] ?? {};
    this.channelId = id;
    this.authorName = snippet?.title;
    this.channelIconThumbnailUrl = snippet?.thumbnails?.default?.url;
    this.videoCount = statistics?.videoCount;
    this.bannerImageUrl = brandingSettings?.image?.bannerImageUrl;
  }
}
