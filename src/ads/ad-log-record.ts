/** An ad that may have come through wrappers. The chains begin with the outermost one and end with the ad itself. */
export interface LoggedAd {
  getAdIdChain(): string[];
  getAdSystemList(): string[];
  getViralQueryId(): string | undefined;
}

export function addAdIdsToLogRecord(ad: LoggedAd | null | undefined, record: Record<string, unknown>): void {
  if (!ad) return;
  record.ad_id = ad.getAdIdChain().join(',');
  record.ad_sys = ad.getAdSystemList().join(',');
  const queryId = ad.getViralQueryId();
  if (queryId) record.aqi = queryId;
}
