/*
 * Gives an ad a companion that is a frame with videos of a channel, and answers the messages which
 * that frame sends. The constructor builds the frame's address, attaches it to the ad in the form
 * the page needs, and has the manager fill the companion slots. Later messages from the frame can
 * pause the ad or ask for the links it needs.
 */
import { Disposable } from '../../../../base/events/disposable';
import { ListenerGroup } from '../../../../base/events/listener-group';
import { addUrlParams } from '../../../../base/net/query-strings';
import { mainWebHost, serviceProtocol } from '../../../../base/page/service-settings';
import { adsSdkSettings } from '../../core/settings';
import { createResourceCreative } from '../../creatives/resource-choice';
import { setSingleCompanion } from '../../model/companions';
import type { VideoAdPlayback } from './video-ad-playback';

const WIDTH = 300;
const HEIGHT = 250;

/** Shows videos of the ad's channel in a frame beside the player. For ads without a companion. */
export class VideoWallCompanion extends Disposable {
  /**
   * Serves both to load the frame and to recognise it when a message arrives.
   */
  private readonly url: string;

  constructor(
    private readonly playback: VideoAdPlayback,
    channelId: string,
  ) {
    super();
    const { ad, manager } = playback;
    const { baseUrl, contentId } = manager.renderingSettings;
    // `baseUrl` has to end in a slash, because the path is appended directly.
    this.url = addUrlParams(`${baseUrl || `${serviceProtocol}://${mainWebHost}/`}ad_companion`, {
      adformat: ad.getAdFormat(),
      p: channelId,
      render: 'video_wall_companion',
      ...(contentId && { content: contentId }),
    });
    this.registerDisposable(new ListenerGroup(this)).listen(window, 'message', this.onCompanionFrameMessage);
    if (adsSdkSettings.pageRendersCompanions) {
      ad.playerRenderer = this.makeFrameRenderer();
    } else {
      const resource = { resourceType: 'IFrame', content: this.url } as const;
      setSingleCompanion(ad, createResourceCreative('1', { width: WIDTH, height: HEIGHT }, [resource]));
    }
    // Must come last, since it shows what was attached to the ad just above.
    manager.showCompanions();
  }

  private makeFrameRenderer(): Record<string, unknown> {
    const { ad } = this.playback;
    return {
      iframeCompanionRenderer: {
        clickTrackingUrls: ad.getAllExtensionTrackingUrls('companionClick'),
        height: HEIGHT,
        impressionTrackingUrls: ad.getAllExtensionTrackingUrls('companionImpression'),
        url: this.url,
        width: WIDTH,
      },
    };
  }

  /** Handles messages of the companion's frame. Ignores all other frames, and this one if its address has changed. */
  private onCompanionFrameMessage({ data, origin, source }: MessageEvent): void {
    if (origin !== new URL(this.url, location.href).origin) return;
    const frame = [...document.querySelectorAll('iframe')].find(({ contentWindow }) => contentWindow === source);
    // `src` reads as an absolute address, so the own one is resolved before comparing. This also
    // returns if no frame matches.
    if (frame?.src !== new URL(this.url, location.href).href) return;
    if (data === 'pause-video') this.playback.manager.pause();
    if (data === 'companion-setup-complete') this.setUpFrame(frame, origin);
  }

  private setUpFrame(frame: HTMLIFrameElement, origin: string): void {
    const clickThroughUrl = this.playback.getClickThroughUrl() ?? '';
    const sharePingUrl = this.playback.links.getSharePingUrl();
    // Without this address the frame gets no reply and keeps its size.
    if (!sharePingUrl) return;
    // Encoding turns commas inside the addresses into %2C, so the one comma left separates the
    // two. Without a click address the reply begins with it.
    const reply = [clickThroughUrl, sharePingUrl].map(encodeURIComponent).join();
    frame.contentWindow?.postMessage(reply, origin);
    frame.parentElement?.removeAttribute('style');
    frame.width = '370';
    frame.height = clickThroughUrl ? '210' : '185';
  }
}
