import { type Answer, badRequest, type LiveBody, noContent, notFound } from '../answers';
import type { Catalogue } from '../catalogue';
import { suggestedVideos } from '../overlay-samples';
import type { ReceivedRequest } from '../received-request';
import { ChannelSession } from './channel-session';
import { Tv } from './tv';
import { makeTvPage } from './tv-page';

/**
 * Status and type of most answers. The type is JSON even for other texts: browsers delay the start of plain text, to
 * guess its type.
 */
const ok = { status: 200, type: 'application/json' };
const answerJson = (content: unknown): Answer => ({ ...ok, body: JSON.stringify(content) });

/** Knows the TVs, and passes messages between them and their remote controls. */
export class PairingServer {
  private readonly tvs: Tv[];
  private readonly sessions = new Map<string, { session: ChannelSession; tv: Tv }>();

  private readonly pairing = new Map<string, (form: URLSearchParams) => Answer>([
    ['get_screen', (form) => this.answerScreen(form.get('pairing_code') ?? '')],
    ['get_divanix_token_batch', (form) => this.answerTokens(form.get('screen_ids')?.split(',') ?? [])],
    ['get_screen_availability', (form) => this.answerAvailability(form.get('divanix_token')?.split(',') ?? [])],
  ]);

  constructor(catalogue: Catalogue) {
    this.tvs = [new Tv(catalogue, 'living-room', 'Living room TV'), new Tv(catalogue, 'bedroom', 'Bedroom TV', true)];
  }

  getTv(key: string): Tv | undefined {
    return this.tvs.find((tv) => tv.key === key);
  }

  answerPairing({ url, body }: ReceivedRequest): Answer {
    const answer = this.pairing.get(url.pathname.split('/').pop()!);
    return answer ? answer(new URLSearchParams(body)) : notFound;
  }

  private answerScreen(code: string): Answer {
    const tv = this.tvs.find(({ pairingCodes }) => pairingCodes.has(code));
    return tv ? answerJson({ screen: tv.describe() }) : notFound;
  }

  private answerTokens(screenIds: readonly string[]): Answer {
    const tvs = this.tvs.filter((tv) => screenIds.includes(tv.screenId));
    return answerJson({ screens: tvs.map((tv) => tv.describe()) });
  }

  private answerAvailability(tokens: readonly string[]): Answer {
    const tvs = this.tvs.filter((tv) => tokens.includes(tv.token));
    return answerJson({
      screens: tvs.map((tv) => ({ divanixToken: tv.token, status: tv.isOnline ? 'online' : 'offline' })),
    });
  }

  /** Answers the remote control's test whether parts of an answer reach it at once, or only the whole answer. */
  answerTest({ url }: ReceivedRequest): Answer {
    if (url.searchParams.get('MODE') === 'init') return answerJson(['', '']);
    return { ...ok, liveBody: writeInTwoParts };
  }

  answerBind({ method, url: { searchParams: query }, body }: ReceivedRequest): Answer {
    const sessionId = query.get('SID');
    if (!sessionId) return method === 'POST' ? this.openSession(query) : badRequest;
    if (query.get('TYPE') === 'terminate') {
      // Has no effect if the next session has already ended this one.
      this.endSession(sessionId);
      return noContent;
    }
    const known = this.sessions.get(sessionId);
    if (!known) return { status: 400, type: 'text/html', body: '<b>Unknown SID</b>' };
    const { session, tv } = known;
    if (method === 'GET') {
      return { ...ok, liveBody: session.makeBackChannel(Number(query.get('AID')), query.get('CI') === '1') };
    }
    for (const { _sc: command = '', ...params } of session.readMaps(body)) tv.command(command, params);
    return { ...ok, body: session.acknowledge() };
  }

  private openSession(query: URLSearchParams): Answer {
    const tv = this.tvs.find(({ token }) => token === query.get('divanixIdToken'));
    if (!tv) return { status: 401, type: 'text/html', body: 'Unknown token' };
    this.endSession(query.get('OSID') ?? '');
    const session = new ChannelSession(() => this.endSession(session.id));
    const reply = session.open();
    this.sessions.set(session.id, { session, tv });
    const command = query.get('method');
    if (command) tv.open();
    if (command) tv.command(command, readParams(query.get('params')));
    tv.join(session, query.get('id') ?? '', query.get('name') ?? '', query.get('app') ?? '');
    return { ...ok, body: reply };
  }

  private endSession(id: string): void {
    const known = this.sessions.get(id);
    this.sessions.delete(id);
    known?.tv.leave(known.session);
    known?.session.end();
  }

  /** The page that shows a TV. Its POST requests stand for the buttons of the TV itself. */
  answerTv({ method, url, body }: ReceivedRequest): Answer {
    const tv = this.getTv(url.pathname.split('/')[2] ?? '');
    if (!tv) return notFound;
    if (url.searchParams.has('status')) return answerJson(tv.getStatus());
    if (method !== 'POST') return makeTvPage(tv);
    const {
      power,
      network,
      away,
      pairingCode,
      v,
      t = '0',
      command,
      ...params
    } = Object.fromEntries(new URLSearchParams(body));
    if (power) tv.switchPower(power === 'on');
    if (network) tv.setReachable(network === 'on');
    if (away) tv.loseConnection(1000 * Number(away));
    // Another device in the network sends a pairing code to start the TV's app.
    if (pairingCode) tv.launch(pairingCode);
    if (pairingCode && v) tv.press('setPlaylist', { videoId: v, currentTime: t });
    if (command) tv.press(command, params);
    return noContent;
  }
}

const writeInTwoParts: LiveBody = (write, end) => {
  write('11111');
  const timer = setTimeout(() => {
    write('2');
    end();
  }, 500);
  return () => clearTimeout(timer);
};

function readParams(text: string | null): Record<string, string> {
  try {
    return Object.fromEntries(Object.entries(JSON.parse(text ?? '{}')).map(([key, value]) => [key, String(value)]));
  } catch {
    return {};
  }
}

/** Describes the video that a TV plays next, so that the remote control can announce it. */
export function answerQueueItem({ url }: ReceivedRequest): Answer {
  const id = url.searchParams.get('video_id');
  const video = suggestedVideos.find((suggested) => suggested.id === id);
  if (!video) return notFound;
  const { title, author } = video;
  return answerJson({ videoId: id, title, author, url: `${url.origin}/vi/${id}/mqdefault.jpg` });
}
