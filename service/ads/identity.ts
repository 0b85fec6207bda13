import { type Answer, notFound } from '../answers';
import type { SampleExtras } from '../catalogue';
import type { ReceivedRequest } from '../received-request';

/** The ids by which advertisers know the viewer. */
export const viewerIds = { wafrel: 'local-viewer', ketra: 'local-token' };

const token = { newToken: viewerIds.ketra, freshLifetimeSecs: 3600, validLifetimeSecs: 7200, jar: '', pucrd: '' };

const answers: Record<string, Answer> = {
  '/sitead/id': { status: 200, type: 'application/json', body: `)]}'${JSON.stringify({ id: viewerIds.wafrel })}` },
  '/adsid/integrator.js': {
    status: 200,
    type: 'text/javascript',
    body: `processNorbixToken(${JSON.stringify(token)});`,
  },
};

export function answerAdIdentity({ url }: ReceivedRequest): Answer {
  return answers[url.pathname] ?? notFound;
}

/** Embed pages are private by default. The page of this sample isn't, so advertisers get the viewer's ids. */
export const identitySamples: ({ id: string; title: string } & SampleExtras)[] = [
  {
    id: 'zvAdIds',
    title: 'Clock whose viewer is known to advertisers',
    playerArgs: { privembed: '0' },
    pageFlags: { enable_ketra: true },
  },
];
