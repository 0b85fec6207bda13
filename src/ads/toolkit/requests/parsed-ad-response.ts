import type { CuePointSchedule } from '../model/ad-break-schedule';
import type { VastAd } from '../model/vast-ad';

/** The response of an ad server: either ads for one break, or a schedule of breaks. */
export interface ParsedAdResponse {
  readonly ads?: VastAd[];
  readonly schedule?: CuePointSchedule;
}
