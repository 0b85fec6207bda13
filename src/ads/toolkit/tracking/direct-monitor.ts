/** What is known of an ad at one of its events. */
export interface ViewabilityReport {
  /** The text that tracking addresses take. */
  readonly viewability?: string;
}

type VastEventHandler = (eventName: string, adId: string) => ViewabilityReport | undefined;

/** Where the toolkit asks how much of an ad was seen. Nobody knows until something measures it. */
export const directActivityMonitor = {
  vastEventHandler: undefined as VastEventHandler | undefined,

  handleVastEventDirectly(eventName: string, adId: string): ViewabilityReport {
    return this.vastEventHandler?.(eventName, adId) ?? {};
  },
};
