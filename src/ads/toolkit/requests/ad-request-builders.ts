import type { AdsRequest } from '../model/ads-request';

/** Completes the address of an ad tag with what its server wants to know. */
interface AdRequestBuilder {
  build(): string | Promise<string>;
}

/** Servers of other companies bring everything in their tags. */
class ThirdPartyRequestBuilder implements AdRequestBuilder {
  constructor(private readonly request: AdsRequest) {}

  build(): string {
    return this.request.adTagUrl;
  }
}

interface BuilderRule {
  readonly matches: (request: AdsRequest) => boolean;
  readonly builder: new (request: AdsRequest) => AdRequestBuilder;
}

/** The first match counts. */
const builderRules: readonly BuilderRule[] = [{ matches: () => true, builder: ThirdPartyRequestBuilder }];

export function createAdRequestBuilder(request: AdsRequest): AdRequestBuilder {
  const { builder: Builder } = builderRules.find(({ matches }) => matches(request))!;
  return new Builder(request);
}
