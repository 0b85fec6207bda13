import type { Page, Route } from 'playwright';
import type { LocalService } from '../service';

/** From now on every address of the video's media is refused, until its page asks for new ones. */
export async function expireAddresses(page: Page, service: LocalService): Promise<void> {
  const renew = (route: Route) => {
    service.behave();
    return route.continue();
  };
  await page.route('**/get_video_info*', renew, { times: 1 });
  service.misbehave({ kind: 'media', status: 403 });
}
