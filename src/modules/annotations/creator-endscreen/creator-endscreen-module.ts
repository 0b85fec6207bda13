/*
 * Gets the data of a video's end screen and keeps at most one CreatorEndscreen for them. The data
 * come from the player response, from a request or, on the editor's page, from an option. All
 * three ways pass through readRenderer and applyEndscreenRenderer, which replaces the end screen
 * shown before. The request field tells the answer that is still wanted from outdated ones.
 */
import { sendAjaxRequest } from '../../../base/net/requests';
import { isServiceUrl } from '../../../base/net/trusted-urls';
import type { PlayerModuleApi } from '../../../player/api/module-api';
import type { CreatorEndscreenModule as CreatorEndscreenContract } from '../../../player/modules/module-types';
import { getPlayerConfig } from '../../../player/modules/player-facade';
import { PlayerModule } from '../../../player/modules/player-module';
import { addIconStyles, LIST_ICON } from '../icon-styles';
import { CreatorEndscreen } from './creator-endscreen';
import { type EndscreenData, type OpenTarget, parseEndscreenRenderer } from './endscreen-data';
import { isEndscreenEditorStyle } from './endscreen-pings';

/** The service puts this before its JSON, so that no other page can run the answer as a script. */
const JSON_GUARD = ')]}';

const largeSizes = [853, 1280, 1920].map((width) => `.zvp-ce-size-${width} .zvp-ce-playlist-icon`);

/** Loads and shows the cards that a video's creator has put over its last seconds. */
export class CreatorEndscreenModule extends PlayerModule implements CreatorEndscreenContract {
  private readonly config = getPlayerConfig(this.api);
  private endscreen: CreatorEndscreen | null = null;
  private request: XMLHttpRequest | undefined;

  constructor(api: PlayerModuleApi) {
    super(api);
    this.addDisposeCallback(
      addIconStyles([
        ['.zvp-ce-playlist-icon', LIST_ICON, '%23fff', 18],
        [largeSizes.join(), LIST_ICON, '%23fff', 24],
      ]),
    );
    // Comes last, because load reads this.config and may set this.endscreen and this.request,
    // whose initializers must have run.
    this.load();
  }

  override load(): void {
    super.load();
    // On the editor's page nothing is loaded here; the data arrive through applyOption.
    if (isEndscreenEditorStyle(this.api)) return;
    const videoData = this.api.getVideoData();
    const renderer = videoData?.suppressCreatorEndscreen
      ? null
      : videoData?.playerResponse?.endscreen?.endscreenRenderer;
    if (renderer) this.applyEndscreenRenderer(readRenderer(() => renderer, this.getDefaultOpenTarget()));
    else this.requestRenderer();
  }

  override unload(): void {
    this.applyEndscreenRenderer(null);
    this.abortRequest();
    super.unload();
  }

  /** Requests the data of the end screen. Only the service gets the request, because it carries the viewer's token. */
  private requestRenderer(): void {
    // Runs before the checks, so an earlier request is dropped even if no new one follows.
    this.abortRequest();
    const videoData = this.api.getVideoData();
    const url = videoData?.getEndscreenUrl();
    if (!videoData || !url || !isServiceUrl(url)) return;
    const { endscreenAdTrackingData, videoId } = videoData;
    this.request = sendAjaxRequest(url, {
      method: 'POST',
      format: 'RAW',
      withCredentials: true,
      queryParams: {
        v: videoId,
        ...(this.config.playerStyle === 'gaming' && { gaming: '1' }),
        ...(this.isEmbeddedOrProfile() && { ptype: 'embedded' }),
      },
      formParams: endscreenAdTrackingData ? { ad_tracking: endscreenAdTrackingData } : {},
      onComplete: (request: XMLHttpRequest) => this.accept(request),
    });
  }

  private accept(request: XMLHttpRequest): void {
    // An answer counts only while its request is the current one. After unload or a newer request,
    // a late answer would otherwise bring back an outdated end screen.
    if (request !== this.request) return;
    this.request = undefined;
    const { responseText, status } = request;
    if (status !== 200 || !responseText.startsWith(JSON_GUARD)) return;
    // The guard has three characters, so the answer )]}{"a":1} is parsed as {"a":1}.
    const parse = () => JSON.parse(responseText.slice(JSON_GUARD.length));
    this.applyEndscreenRenderer(readRenderer(parse, this.getDefaultOpenTarget()));
  }

  private abortRequest(): void {
    const { request } = this;
    // Cleared before the abort: if aborting calls accept at once, the check there already fails.
    this.request = undefined;
    request?.abort();
  }

  private applyEndscreenRenderer(data: EndscreenData | null): void {
    // The old end screen goes first, so the two never exist together. Null or an empty list of
    // elements leaves none.
    this.endscreen?.dispose();
    this.endscreen = data?.elements.length ? new CreatorEndscreen(this.api, data) : null;
  }

  private isEmbeddedOrProfile(): boolean {
    return this.config.isEmbeddedPage() || this.config.isProfilePage();
  }

  /**
   * Gives 'new' on embedded and profile pages unless the video data have isDni set; missing video
   * data also give 'new' there. Other pages get 'current'.
   */
  private getDefaultOpenTarget(): OpenTarget {
    return this.isEmbeddedOrProfile() && !this.api.getVideoData()?.isDni ? 'new' : 'current';
  }

  // Options of the page on which creators edit their end screens

  getOptionNames(): string[] {
    return isEndscreenEditorStyle(this.api) ? ['loadCustomEndscreenRenderer'] : [];
  }

  applyOption(name: string, value?: unknown): unknown {
    if (!this.getOptionNames().includes(name)) return null;
    // Damaged data still lead to true: readRenderer then gives null, and the end screen shown
    // before is removed.
    this.applyEndscreenRenderer(readRenderer(() => value, 'new'));
    return true;
  }
}

/** Reads the data of the end screen. Returns null if they are damaged: the video then plays without cards. */
function readRenderer(getRenderer: () => unknown, target: OpenTarget): EndscreenData | null {
  // getRenderer is called inside the try, so that an error from JSON.parse is caught like one from
  // parseEndscreenRenderer.
  try {
    return parseEndscreenRenderer(getRenderer(), target);
  } catch {
    return null;
  }
}
