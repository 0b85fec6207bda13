import { EventPublisher } from '../base/events/event-publisher';
import { addUrlParams } from '../base/net/query-strings';
import { sendAjaxRequest } from '../base/net/requests';
import { isRefusal } from '../base/net/xhr';
import { RetryTimer } from '../base/timing/retry-timer';
import { setGuardedTimeout } from '../base/timing/timers';
import { getVideoIdFromArgs, type PlayerArgs } from './argument-parsers';
import type { PlayerConfig } from './player-config';
import { isStoredListId, PlaylistId } from './playlist-id';
import { getThumbnailsFromArgs, getThumbnailUrl, type Thumbnails } from './thumbnails';
import { VideoData } from './video-data';

/** A playlist as the service or the page describes it. */
export interface PlaylistResponse {
  /** An array with the arguments of each video. `encrypted_id` is the video's id. */
  video?: unknown;
  title?: string;
  description?: string;
  views?: number;
  author?: string;
  loop?: unknown;
  index?: unknown;
}

/** Lists that are requested by a user's name or a search text instead of an id. */
const derivedLists = [
  {
    listType: 'user_uploads',
    type: 'UU',
    idPrefix: 'PLAYER_',
    path: '/list_ajax?style=json&action_get_user_uploads_by_user=1',
    parameter: 'username',
  },
  {
    listType: 'user_favorites',
    type: 'FL',
    idPrefix: 'PLAYER_',
    path: '/list_ajax?style=json&action_get_favorited_by_user=1',
    parameter: 'username',
  },
  {
    listType: 'search',
    type: 'SR',
    idPrefix: '',
    path: '/search_ajax?style=json&embeddable=1',
    parameter: 'search_query',
  },
];

/** Milliseconds. If there is no answer within this time, the list is requested again. */
const TIME_LIMIT = 12_000;

/** Highest index that is accepted from a page, because `items` gets that many places. */
const MAX_INDEX = 100_000;

/** Not every video has these images. So their addresses are never guessed from the video's id. */
const unreliableThumbnails = ['sddefault.jpg', 'hq720.jpg', 'maxresdefault.jpg'];

export function hasPlaylistArgs(args: PlayerArgs): boolean {
  return Boolean(args.playlist || args.list || args.api);
}

/** The videos that play one after the other. `index` counts in the play order, which shuffling changes. */
export class Playlist extends EventPublisher<{ shuffle: []; error: [] }> {
  /** The arguments of each video. Undefined for videos that aren't known until the list has loaded. */
  items: (PlayerArgs | undefined)[] = [];
  /** Number of videos. The arguments may tell it before the list has loaded. */
  length = 0;
  /** The play order: `order[k]` is the position in `items` of the video that plays as number k. */
  order: number[] = [];
  index: number;
  shuffle = false;
  loop: boolean;
  startSeconds: number;
  title: string;
  description: string;
  author: string;
  views = 0;
  listId: PlaylistId | null = null;
  quality?: string;
  readonly fetchAllowed: boolean;
  readonly mobileSearch: boolean;
  loaded = false;
  /** Increases with every change of the items or their order. */
  updateCount = 0;
  readonly thumbnails: Thumbnails;
  /** Ids of videos whose images represent the list. */
  readonly thumbnailIds: readonly string[];
  /** Always undefined. `VideoData` has values in this field and the next, and some code handles both classes alike. */
  readonly sessionData = undefined;
  readonly autoplaySessionData = undefined;
  private readyCallback: (() => void) | null = null;
  /** Whether the list has been requested, but hasn't arrived yet. */
  private isAwaited = false;

  constructor(args: PlayerArgs) {
    super();
    this.index = Math.min(Math.max(0, Math.floor(Number(args.index)) || 0), MAX_INDEX);
    this.loop = Boolean(args.loop);
    this.startSeconds = Math.max(Number(args.startSeconds) || 0, 0);
    this.title = String(args.playlist_title || '');
    this.description = String(args.playlist_description || '');
    this.author = String(args.author || args.playlist_author || '');
    this.fetchAllowed = String(args.fetch) !== '0';
    this.mobileSearch = String(args.mob) === '1';
    if (args.video_id) this.items[this.index] = args;

    this.readList(args);
    if (this.loaded) this.index = this.clampIndex(this.index);
    this.setShuffle(Boolean(args.shuffle));

    if (args.suggestedQuality) this.quality = String(args.suggestedQuality);
    this.thumbnails = getThumbnailsFromArgs(args, 'playlist_');
    this.thumbnailIds = args.thumbnail_ids ? String(args.thumbnail_ids).split(',') : [];
  }

  private readList(args: PlayerArgs): void {
    const api = args.api ? String(args.api) : '';
    const isStoredList = isStoredListId(api);
    const list = isStoredList ? `PL${api}` : String(args.list || '');
    const videoIds = !isStoredList && api ? api : String(args.playlist || '');
    const derived = derivedLists.find(({ listType }) => listType === args.listType);

    if (list && derived) {
      this.listId = new PlaylistId(derived.type, derived.idPrefix + list);
      const mob = derived.type === 'SR' && this.mobileSearch ? '1' : undefined;
      this.fetchPlaylist(derived.path, { [derived.parameter]: list, mob });
    } else if (list) {
      this.readStoredList(list, args);
    } else if (videoIds) {
      this.readVideoIds(videoIds);
    }
  }

  private readStoredList(list: string, args: PlayerArgs): void {
    this.listId = new PlaylistId(list.slice(0, 2), list.slice(2));
    if (Array.isArray(args.video)) {
      this.items = args.video.slice();
      this.length = this.items.length;
      this.loaded = true;
    } else {
      this.fetchPlaylist('/list_ajax?style=json&action_get_list=1', { list, v: this.getVideoIdAt(this.index) });
    }
    this.length = Number(args.playlist_length) || this.length;
  }

  private readVideoIds(text: string): void {
    if (this.index > 0) this.items = [];
    const ids = text.split(',').filter((id) => id);
    // The answer will replace all videos of the list. So the request also names the video that the list has had until
    // now, if there is one.
    const first = this.getVideoIdAt(0);
    const wantedIds = first && first !== ids[0] ? [first, ...ids] : ids;
    this.items.push(...ids.map((id) => ({ video_id: id })));
    this.length = this.items.length;
    this.fetchPlaylist('/list_ajax?style=json&action_get_templist=1', { video_ids: wantedIds.join(',') });
    this.loaded = true;
  }

  private fetchPlaylist(path: string, params: Record<string, string | undefined>): void {
    if (!this.fetchAllowed) return;
    this.isAwaited = true;
    const send = () =>
      sendAjaxRequest(addUrlParams(path, params), {
        format: 'JSON',
        timeout: TIME_LIMIT,
        onTimedOut: () => retryTimer.startAfterFailure(),
        onSuccess: (_request, reply) => {
          this.applyPlaylistResponse(reply as PlaylistResponse | null);
          // If the answer had no videos, the list stays empty: reports an error.
          if (!this.loaded) this.publish('error');
        },
        onError: ({ status }) => {
          // A refusal means that there is no such list. After any other failure the list is requested again.
          if (isRefusal(status)) this.publish('error');
          else retryTimer.startAfterFailure();
        },
      });
    const retryTimer = this.registerDisposable(new RetryTimer(send));
    send();
  }

  /**
   * Replaces the items by those in the service's answer. The current video stays current, unless the answer names
   * another index.
   */
  applyPlaylistResponse(reply: PlaylistResponse | null | undefined): void {
    if (this.isDisposed() || !reply || !Array.isArray(reply.video) || !reply.video.length) return;
    this.title = reply.title ?? '';
    this.description = reply.description ?? '';
    this.views = reply.views ?? 0;
    this.author = reply.author ?? '';
    if (reply.loop) this.loop = Boolean(reply.loop);

    const current = { videoId: this.getVideoIdAt(this.index) };
    const oldIds = this.joinVideoIds();
    this.items = (reply.video as (PlayerArgs | null)[])
      .filter((item) => item && typeof item === 'object')
      .map((item) => ({ ...item, video_id: item!.encrypted_id }));
    this.length = this.items.length;
    this.updateCount++;
    if (this.shuffle && !this.listId && !reply.index && this.joinVideoIds() === oldIds) {
      // The answer only adds details to the same videos: they stay shuffled.
      this.publish('shuffle');
    } else {
      // The videos have changed, so the old shuffled order no longer fits.
      this.resetOrder();
      if (!reply.index) this.selectVideo(current);
      this.index = this.clampIndex(Number(reply.index) || this.index);
      // If a shuffle was requested while the list was loading, shuffles the loaded list. The current video goes first,
      // so that all others follow.
      this.setShuffle(this.shuffle && this.isAwaited);
      if (this.shuffle) this.putCurrentFirst();
    }
    this.loaded = true;
    this.isAwaited = false;
    this.readyCallback?.();
  }

  /**
   * Creates the record of one video, by default the current one. Whoever plays the video must dispose the record: the
   * list doesn't keep it.
   */
  getVideoDataAt(position = this.index, autoplay = false, autonav = false): VideoData | null {
    const item = this.getItemAt(position);
    if (!item) return null;
    const videoData = new VideoData({
      ...item,
      ...(autoplay && { autoplay: '1' }),
      ...(autonav && { autonav: '1' }),
    });
    videoData.startSeconds = this.startSeconds || videoData.clipStart || 0;
    if (this.listId) videoData.playlistId = this.listId.toString();
    return videoData;
  }

  private getItemAt(position: number): PlayerArgs | undefined {
    return this.items[this.order[position] ?? position];
  }

  getVideoIdAt(position: number): string | undefined {
    const item = this.getItemAt(position);
    return item && getVideoIdFromArgs(item);
  }

  private joinVideoIds(): string {
    return this.items.map((item) => item && getVideoIdFromArgs(item)).join();
  }

  /** Shuffles the list, or restores its order. The current video stays current. */
  setShuffle(on: boolean): void {
    this.shuffle = on;
    this.resetOrder();
    this.updateCount++;
    if (on) {
      this.shuffleOrder();
      this.updateCount++;
    }
    this.publish('shuffle');
  }

  /** Restores the unshuffled order. The current video stays current. */
  private resetOrder(): void {
    this.index = this.order[this.index] ?? this.index;
    this.order = Array.from(this.items, (_, position) => position);
  }

  private putCurrentFirst(): void {
    const { index, order } = this;
    [order[0], order[index]] = [order[index], order[0]];
    this.index = 0;
  }

  private shuffleOrder(): void {
    const { order } = this;
    const current = order[this.index];
    for (let k = 1; k < order.length; k++) {
      const r = Math.floor(Math.random() * (k + 1));
      [order[k], order[r]] = [order[r], order[k]];
    }
    if (current !== undefined) this.index = order.indexOf(current);
  }

  hasNext(force = false): boolean {
    return this.loop || force || this.index + 1 < this.length;
  }

  hasPrevious(force = false): boolean {
    return this.loop || force || this.index - 1 >= 0;
  }

  getNextPlaylistIndex(): number {
    return this.index + 1 < this.length ? this.index + 1 : 0;
  }

  getPreviousPlaylistIndex(): number {
    return this.index > 0 ? this.index - 1 : this.clampIndex(this.length - 1);
  }

  setPlaylistIndex(position: number): void {
    this.index = this.clampIndex(position);
    this.startSeconds = 0;
  }

  private clampIndex(position: number): number {
    // Always returns a valid index, because host pages may pass anything as a position, even text.
    return Math.floor(Math.max(0, Math.min(position, this.length - 1))) || 0;
  }

  getIndex(): number {
    return this.index;
  }

  getLength(): number {
    return this.length;
  }

  /** Makes a video of the list current. Does nothing if the list doesn't have it. */
  selectVideo(video: Pick<VideoData, 'videoId'> | null | undefined): void {
    const videoId = video?.videoId;
    // Does nothing if the video is already current. If the list has the video twice, the search below could move to its
    // other place.
    if (!videoId || videoId === this.getVideoIdAt(this.index)) return;
    const position = this.order.findIndex((_, k) => this.getVideoIdAt(k) === videoId);
    if (position >= 0) this.index = position;
  }

  /** Calls `callback` each time that the list has loaded. If it is loaded already, also calls it soon. */
  onReady(callback: () => void): void {
    this.readyCallback = callback;
    if (this.loaded) setGuardedTimeout(() => this.readyCallback?.(), 0);
  }

  getPlaylistId(): string | null {
    return this.listId ? this.listId.toString() : null;
  }

  getThumbnailUrlByName(config: PlayerConfig, name = 'hqdefault.jpg'): string | undefined {
    const stored = this.thumbnails[name];
    if (stored || config.hidesServiceLinks || unreliableThumbnails.includes(name)) return stored;
    return this.thumbnailIds.length ? getThumbnailUrl(config, this.thumbnailIds[0], name) : undefined;
  }

  getWatchUrl(config: PlayerConfig): string {
    return config.getVideoUrl(this.getVideoIdAt(this.index) ?? '', this.getPlaylistId());
  }

  protected override releaseResources(): void {
    this.readyCallback = null;
    this.items = [];
    super.releaseResources();
  }
}
