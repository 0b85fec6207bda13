import type { Page, Route } from 'playwright';
import type { LocalService } from '../service';

/** From now on the service refuses all media, until the page requests new addresses. */
export async function expireAddresses(page: Page, service: LocalService): Promise<void> {
  const renew = (route: Route) => {
    service.behave();
    return route.continue();
  };
  await page.route('**/get_video_info*', renew, { times: 1 });
  service.misbehave({ kind: 'media', status: 403 });
}
