import type { Page, Route } from 'playwright';
import type { LocalService } from '../service';

/** Makes all addresses of media invalid: the service refuses them until the page requests new ones for this video. */
export async function expireAddresses(page: Page, service: LocalService, videoId = ''): Promise<void> {
  const renew = (route: Route) => {
    service.behave();
    return route.continue();
  };
  await page.route(`**/get_video_info*${videoId}*`, renew, { times: 1 });
  service.misbehave({ kind: 'media', status: 403 });
}
