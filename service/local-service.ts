/*
 * Answers a player's requests from local data, so that it can run without the real service. The
 * constructor builds a catalogue, an ad server and a pairing server, and ties them to a table of
 * routes. For a request, `answer` picks the first route that fits the path and the part of the
 * service, labels and records the request, asks the fault list whether something should go wrong,
 * and only then lets the route run. The recorded requests feed the reports page, and the fault
 * list is filled and emptied from outside through `misbehave` and `behave`.
 */
import path from 'node:path';
import { isServedBy, type ServicePart } from './addresses';
import { answerSurveyPage } from './ads/ad-kinds';
import { AdServer } from './ads/ad-server';
import { answerAdIdentity } from './ads/identity';
import { answerScriptingInterface } from './ads/scripting-interface';
import { answerBridgePage, answerToolkitPage } from './ads/toolkit-page';
import { type Answer, answerPreflight, noContent, notFound, pixel } from './answers';
import { answerBuiltFile } from './built-files';
import { answerCaptions } from './captions';
import { answerAnnotations } from './card-samples';
import { Catalogue } from './catalogue';
import { answerEmbedPage, answerWatchPage, type PlayerBuild } from './embed-page';
import { answerEndscreen } from './endscreen-samples';
import { type Fault, FaultList } from './faults';
import { answerFaultsPage } from './faults-page';
import { HttpServer, type ServerSettings } from './http-server';
import { answerList } from './lists';
import type { LiveEvent } from './live-samples';
import type { LiveSource } from './live-source';
import { answerManifest } from './manifests';
import { answerImage, answerMedia } from './media';
import { answerNotes } from './note-samples';
import { answerPage, answerSignIn } from './pages';
import type { ReceivedRequest, RequestKind } from './received-request';
import { answerReports } from './reports-page';
import { answerQueueItem, PairingServer } from './screens/pairing-server';
import { answerShareInfo } from './sharing';
import { answerStartPage } from './start-page';
import { answerVideoInfo } from './video-info';
import { answerWatchLater } from './watch-later';
import { answerWidgetPage } from './widget-page';

export interface ServiceSettings extends ServerSettings {
  /**
   * Root for the default folders: "/app" gives "/app/service/media" for clips and
   * "/app/service/ads" for ads.
   */
  projectDir: string;
  buildDir: string;
  /** Folder of the player core in `buildDir`. */
  playerFolder: string;
  /** Folder of a clip that replaces the sample clip. */
  mediaDir?: string;
}

interface Route {
  kind: RequestKind;
  /**
   * Tested against the path name alone, so a query can't influence the choice of route. Keep these
   * patterns without the `g` flag: `test` would then remember its position from one request to the
   * next.
   */
  path: RegExp;
  /** The part of the service that answers. Default: "pages". */
  part?: ServicePart;
  answer: (request: ReceivedRequest) => Answer;
}

/**
 * Reports that get an empty answer from the "pages" part. `/api/stats/ads` is here and not among
 * the statistics below, because those are served by the "stats" part.
 */
const reports =
  /^\/((csi|error|player|live|generate|ad_data)_204|api\/stats\/ads|sharing_services|ptracking|zvi\/[\w.]+\/(log_event|log_interaction))$/;
const statistics = /^\/(api\/stats\/(qoe|playback|watchtime|delayplay|engage)|gen_204)$/;

const reminders = /^\/zvi\/\w+\/notification\/(add|remove)_upcoming_event_reminder$/;

/** Stands in for the Zuvio service. All its parts run on this machine, and it records every request. */
export class LocalService extends HttpServer {
  /**
   * Grows with each request except preflights, and nothing in this class empties it. A request has
   * its `kind` before it is added.
   */
  readonly requests: ReceivedRequest[] = [];
  readonly liveEvent: LiveEvent;
  readonly liveSource: LiveSource;
  readonly screens: PairingServer;
  /**
   * One object serves the watch pages, the embed pages and the scripts, so they agree on the
   * folder and the mark.
   */
  readonly build: PlayerBuild;
  /** Whether embed pages hold only what the player can't do without. */
  isPlain = false;
  private readonly faults = new FaultList();
  /**
   * Searched from the top, and the first match wins.
   */
  private readonly routes: Route[];

  constructor({ projectDir, buildDir, playerFolder, mediaDir, ...server }: ServiceSettings) {
    super(server);
    this.build = { dir: buildDir, playerFolder, mark: '' };
    // A given `mediaDir` replaces the folder of the project altogether; the two aren't merged.
    const catalogue = new Catalogue(mediaDir ?? path.join(projectDir, 'service/media'));
    // These are the catalogue's own objects, not copies: the live manifests read the same
    // `liveSource`.
    this.liveEvent = catalogue.liveEvent;
    this.liveSource = catalogue.liveSource;
    this.screens = new PairingServer(catalogue);
    const adServer = new AdServer(path.join(projectDir, 'service/ads'));
    // The order matters where patterns overlap. "/ads/toolkit" also fits the wider "/ads/" pattern
    // below it, and "/player_204" and "/player_api" also fit the script pattern "/player_" near
    // the end. Put a narrow pattern before a wide one.
    this.routes = [
      {
        kind: 'media',
        part: 'media',
        path: /^\/videoplayback(\/|$)/,
        answer: (request) => answerMedia(catalogue, request),
      },
      { kind: 'ad', path: /^\/ads\/toolkit/, answer: (request) => answerToolkitPage(request, playerFolder) },
      { kind: 'page', path: /^\/js\/core\/bridge0\.0\.0_en\.html$/, answer: answerBridgePage },
      {
        kind: 'ad',
        part: 'ads',
        path: /^\/(ads\/|(sitead|wospad)\/ads$|(ad|pfad)[xij]?\/)/,
        answer: (request) => adServer.answer(request),
      },
      { kind: 'ad', part: 'ads', path: /^\/instream\/html5\/survey\/survey_en\.html$/, answer: answerSurveyPage },
      { kind: 'ad', part: 'ads', path: /^\/(sitead\/id|adsid\/integrator\.js)$/, answer: answerAdIdentity },
      { kind: 'report', path: reports, answer: () => noContent },
      { kind: 'report', part: 'stats', path: statistics, answer: () => noContent },
      { kind: 'report', part: 'ads', path: /^\/(mac_204|sitead\/gen_204)$/, answer: () => noContent },
      { kind: 'action', path: reminders, answer: () => ({ status: 200, type: 'application/json', body: '{}' }) },
      {
        kind: 'action',
        path: /^\/subscription_(ajax|service)$/,
        // Nothing is changed or stored here. The body is an empty object rather than nothing, so
        // that a client that parses it as JSON succeeds. The request can still be found among
        // those of kind "action".
        answer: () => ({ status: 200, type: 'application/json', body: '{}' }),
      },
      { kind: 'action', path: /^\/share_ajax$/, answer: answerShareInfo },
      { kind: 'action', path: /^\/playlist_video_ajax$/, answer: answerWatchLater },
      { kind: 'annotations', path: /^\/annotations_invideo$/, answer: answerAnnotations },
      { kind: 'annotations', path: /^\/annotations_notes$/, answer: answerNotes },
      { kind: 'annotations', path: /^\/get_endscreen$/, answer: answerEndscreen },
      { kind: 'pairing', path: /^\/api\/divanix\/pairing\//, answer: (request) => this.screens.answerPairing(request) },
      { kind: 'channel', path: /^\/api\/divanix\/bc\/test$/, answer: (request) => this.screens.answerTest(request) },
      { kind: 'channel', path: /^\/api\/divanix\/bc\/bind$/, answer: (request) => this.screens.answerBind(request) },
      { kind: 'page', path: /^\/tv\/[\w-]+$/, answer: (request) => this.screens.answerTv(request) },
      { kind: 'list', path: /^\/watch_queue_ajax$/, answer: answerQueueItem },
      { kind: 'list', path: /^\/list_ajax$/, answer: (request) => answerList(catalogue, request) },
      { kind: 'captions', path: /^\/api\/timedtext$/, answer: answerCaptions },
      { kind: 'page', path: /^\/$/, answer: (request) => answerStartPage(catalogue, request, this) },
      { kind: 'page', path: /^\/reports$/, answer: () => answerReports(this.getRequests('report')) },
      { kind: 'page', path: /^\/faults$/, answer: (request) => answerFaultsPage(request, this) },
      { kind: 'page', path: /^\/signin$/, answer: answerSignIn },
      { kind: 'page', path: /^\/widgets$/, answer: answerWidgetPage },
      {
        kind: 'page',
        path: /^\/(watch|zv\w+)$/,
        // Besides "/watch", a single path segment that begins with "zv" opens a watch page, such
        // as "/zvNotes". "/zvi/..." doesn't fit, as `\w` takes no slash.
        answer: (request) => answerWatchPage(catalogue, request, this.build),
      },
      { kind: 'page', path: /^\/(channel\/|share\/|timedtext_video$)/, answer: answerPage },
      { kind: 'manifest', path: /^\/api\/manifest\//, answer: (request) => answerManifest(catalogue, request) },
      { kind: 'videoinfo', path: /^\/get_video_info$/, answer: (request) => answerVideoInfo(catalogue, request) },
      {
        kind: 'embed',
        path: /^\/embed\//,
        // `isPlain` is read at each request, so a change applies to the next embed page without a
        // new service.
        answer: (request) => answerEmbedPage(catalogue, request, this.build, this.isPlain),
      },
      { kind: 'script', path: /^\/iframe_api$/, answer: answerScriptingInterface },
      { kind: 'script', path: /^\/player_api$/, answer: () => this.answerScript('player_api.js') },
      {
        kind: 'script',
        part: 'scripts',
        path: /^\/(zvs\/jsbin\/|player[-_])/,
        answer: ({ url }) => this.answerScript(url.pathname),
      },
      { kind: 'image', part: 'images', path: /^\/images\/probe\.gif$/, answer: () => pixel },
      { kind: 'image', part: 'images', path: /^\/(vi|sb)\//, answer: (request) => answerImage(catalogue, request) },
    ];
  }

  /**
   * Returns a built file and decides whether the browser may reuse it unasked. With the mark "b7",
   * "/zvs/jsbin/b7/base.js" is answered as it is, while "player_api.js" gets "no-cache": the
   * browser may keep it but has to ask again before each use. Without a mark, no header is added.
   */
  private answerScript(address: string): Answer {
    const { dir, mark } = this.build;
    const answer = answerBuiltFile(dir, address);
    // The address stays when the player is built again.
    const isChanging = mark && !address.includes(`/${mark}/`);
    return isChanging ? { ...answer, headers: { 'Cache-Control': 'no-cache' } } : answer;
  }

  /**
   * Adds to the faults already set and doesn't replace them.
   */
  misbehave(fault: Fault): void {
    this.faults.add(fault);
  }

  /**
   * Drops the faults only. The recorded requests stay.
   */
  behave(): void {
    this.faults.clear();
  }

  /** Returns the recorded requests of one kind, oldest first. */
  getRequests(kind: RequestKind): ReceivedRequest[] {
    // The result is a new array, so requests that arrive later don't appear in it. The request
    // objects in it are the recorded ones.
    return this.requests.filter((request) => request.kind === kind);
  }

  /**
   * Returns the answer together with the fault, if there is one, so that the caller can act on
   * both.
   */
  override answer(request: ReceivedRequest): { answer: Answer; fault?: Fault } {
    const { url } = request;
    // A route without a `part` belongs to "pages". Path and part must both fit: a known path at an
    // address of another part finds no route here.
    const route = this.routes.find(({ path, part = 'pages' }) => path.test(url.pathname) && isServedBy(part, url));
    // Set before anything else happens, since the fault list gets the request with its kind and
    // `getRequests` filters by it.
    request.kind = route?.kind ?? 'unknown';
    // A browser sends preflights by itself. They return before the next two steps, so they neither
    // appear in the record nor reach the fault list.
    if (request.method === 'OPTIONS') return { answer: answerPreflight(request) };
    // Recorded before the fault is looked up, so a request that gets lost still counts as sent.
    this.requests.push(request);
    const fault = this.faults.take(request);
    // A request that is lost or refused must have no effect, so its route doesn't run.
    const isLost = fault?.noAnswer || fault?.status;
    // `notFound` serves two cases: no route fits, or the fault suppresses the route. In the second
    // case the fault returned beside it tells the caller what to do instead.
    return { answer: route && !isLost ? route.answer(request) : notFound, fault };
  }
}
