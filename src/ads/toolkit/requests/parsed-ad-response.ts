import type { CuePointSchedule } from '../model/ad-break-schedule';
import type { VastAd } from '../model/vast-ad';

/** An ad server answers with ads for one break, or with a schedule of breaks. */
export interface ParsedAdResponse {
  readonly ads?: VastAd[];
  readonly schedule?: CuePointSchedule;
}
