import type { Answer } from './answers';
import type { ReceivedRequest } from './received-request';

const pageNames: Record<string, string> = {
  channel: 'The page of a channel',
  share: 'A page to share a video on',
  timedtext_video: 'A page to write subtitles',
};

/** Stands in for the service's pages to which the player links. */
export function answerPage({ url }: ReceivedRequest): Answer {
  const name = pageNames[url.pathname.split('/')[1]];
  return makePage(name, `<p>${escapeText(url.pathname + url.search)}</p>`);
}

/** Whoever opens this page is signed in. The page reports that to the player that has opened it. */
export function answerSignIn(): Answer {
  return makePage(
    'You are signed in',
    `<p>You can close this window.</p>
<script>if (window.opener) opener.zv.pubsub.publish('LOGGED_IN', {});</script>`,
  );
}

export function makePage(title: string, content: string): Answer {
  return {
    status: 200,
    type: 'text/html; charset=utf-8',
    body: `<!DOCTYPE html>
<html lang="en">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${title}</title>
<h1>${title}</h1>
${content}
</html>
`,
  };
}

export function escapeText(text: string): string {
  return text.replace(/[<&]/g, (c) => `&#${c.charCodeAt(0)};`);
}
