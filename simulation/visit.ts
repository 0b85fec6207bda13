import type { QualityName } from '../src/media/quality-names';
import type { SentRequest } from './browser/requests';
import type { SimulatedVideo } from './browser/video-element';
import { SimulatedPage } from './browser/window';
import { SimulatedClock } from './clock';
import { Dice } from './dice';
import { type MediaSettings, SimulatedMedia } from './media';
import { type NetworkSettings, SimulatedNetwork } from './network';
import { loadScripts, type ScriptLoad } from './page-scripts';
import type { PlayerScript } from './player-script';
import { type ServiceSettings, SimulatedService } from './service';

export interface Action {
  /** Second of the visit. */
  time: number;
  kind: 'pause' | 'play' | 'seek' | 'rate' | 'quality';
  /** Where to seek, relative to the position, the new speed, or the height that the viewer has chosen. */
  value?: number;
}

/** All that decides how a visit goes. */
export interface VisitPlan {
  seed: number;
  quality: QualityName;
  /** Seconds that are played. */
  seconds: number;
  network: NetworkSettings;
  media: MediaSettings;
  service: ServiceSettings;
  actions: readonly Action[];
  /** Experiments of the player, as "name=value&...". */
  flags?: string;
  /** The speed in kbit/s that the browser remembers of an earlier visit. */
  remembered?: number;
  /** For how many seconds an ad plays first. The video's first media is fetched meanwhile. */
  adSeconds?: number;
}

/** What is seen at one moment. `time`: seconds since the visit began. */
export interface Look {
  time: number;
  position: number;
  height: number;
  isMoving: boolean;
  isPaused: boolean;
  ahead: number;
  /** Number of the segment on the screen; -1 before the first picture. */
  segment: number;
  /** Number of the segment whose sound is heard. */
  heardSegment: number;
}

export interface VisitReport {
  looks: Look[];
  /** What would have been seen after the visit, as it was buffered by then. */
  nextLooks: Pick<Look, 'height' | 'segment'>[];
  /** The qualities that the page is told. */
  told: { time: number; quality: string }[];
  errors: { time: number; code: string; isFatal: boolean }[];
  requests: SentRequest[];
  states: { time: number; state: string }[];
  /** How the page's other scripts were loaded. */
  scripts: ScriptLoad[];
  /** When all of them have loaded. */
  scriptsTime: number;
}

const LOOK_MS = 100;

export async function playVisit(script: PlayerScript, plan: VisitPlan): Promise<VisitReport> {
  const clock = new SimulatedClock();
  const dice = new Dice(plan.seed);
  const network = new SimulatedNetwork(clock, plan.network, dice);
  const service = new SimulatedService(new SimulatedMedia(plan.media), plan.service);
  const page = new SimulatedPage(clock, network, service, dice, plan.quality);
  if (plan.remembered) rememberSpeed(page, plan.remembered);
  const parts = script(page.globals);
  const { Html5MediaElement, PlayerConfig, PlayerCsiTimer, PlayerVisibility, VideoData, VideoPlayer } = parts;
  parts.setManifestReaders(parts);
  const config = new PlayerConfig({ fflags: plan.flags ?? '', is_embed: '1', el: 'embedded', vq: plan.quality });
  const player = new VideoPlayer(1, {
    config,
    csiTimer: new PlayerCsiTimer(config),
    visibility: new PlayerVisibility(),
    sizeSource: {
      getPlayerSize: () => ({ width: 1920, height: 1080 }),
      isFullscreen: () => false,
      isWidescreen: () => false,
    },
    getVisibilityNumber: () => 0,
    raiseCueRangeEvent: () => {},
  });
  const report: VisitReport = {
    looks: [],
    nextLooks: [],
    told: [],
    errors: [],
    requests: page.requests.sent,
    states: [],
    scripts: [],
    scriptsTime: plan.seconds,
  };
  const seconds = () => clock.now / 1000;
  const element = (page.globals.document as Document).createElement('video');
  const video = element as unknown as SimulatedVideo;
  // What follows is otherwise done by the application around the player.
  player.subscribe('playbackready', () => {
    if (player.states.state.isEffectivelyPlaying()) player.playback.playVideo();
  });
  for (const type of ['reloadrequired', 'signatureexpired', 'newelementrequired'] as const) {
    player.subscribe(type, () => report.errors.push({ time: seconds(), code: type, isFatal: true }));
  }
  player.subscribe('internalvideoformatchange', () => {
    const quality = player.quality.shown.get()?.video?.quality ?? '';
    if (quality !== report.told.at(-1)?.quality) report.told.push({ time: seconds(), quality });
  });
  player.subscribe('statechange', ({ state }) => {
    report.states.push({ time: seconds(), state: String(state.flags) });
    if (state.isError())
      report.errors.push({ time: seconds(), code: String(state.errorInfo?.errorCode), isFatal: true });
  });
  player.attachMediaElement(new Html5MediaElement(element));
  player.setVideoData(new VideoData(service.describeVideo()), () => ({}));
  if (plan.adSeconds) {
    player.videoData.requiredModules.push('ad');
    clock.wait(1000 * plan.adSeconds, () => player.loading.releasePlaybackHold('ad'));
  }
  player.playback.playVideo();

  video.addEventListener(
    'loadeddata',
    () => {
      const hasRoomFor = (bytes: number) => player.resources.loader?.grantRoomFor(bytes) !== false;
      loadScripts(clock, network, hasRoomFor, (load, isLast) => {
        report.scripts.push(load);
        if (isLast) report.scriptsTime = load.to;
      });
    },
    { once: true },
  );

  const look = () => {
    const { buffered } = video;
    const i = Array.from({ length: buffered.length }, (_, each) => each).find(
      (each) => buffered.start(each) <= video.currentTime + 0.05 && video.currentTime <= buffered.end(each),
    );
    report.looks.push({
      time: seconds(),
      position: video.currentTime,
      height: video.videoHeight,
      segment: video.shownSegment,
      heardSegment: video.heardSegment,
      isMoving: video.isMoving(),
      isPaused: video.paused,
      ahead: i === undefined ? 0 : buffered.end(i) - video.currentTime,
    });
    clock.wait(LOOK_MS, look);
  };
  look();
  for (const { time, kind, value = 0 } of plan.actions) {
    clock.wait(1000 * time, () => {
      if (kind === 'pause') player.playback.pauseVideo();
      else if (kind === 'play') player.playback.playVideo();
      else if (kind === 'rate') player.setRate(value);
      else if (kind === 'quality') {
        player.videoData.userQualityConstraint = { minHeight: value, maxHeight: value, forced: true, reason: 'm' };
        player.quality.applyQualityConstraint('m');
      } else player.seeking.seekTo(player.seeking.getCurrentTime() + value, true);
    });
  }
  await clock.runUntil(1000 * plan.seconds);
  report.nextLooks = video.listNextPictures();
  player.dispose();
  return report;
}

function rememberSpeed({ storage }: SimulatedPage, kbps: number): void {
  const snapshot = { delay: 0.05, stall: 0, byterate: (1000 * kbps) / 8, init: 1 };
  storage.setItem(
    'zv-player-bandwidth',
    JSON.stringify({ data: JSON.stringify(snapshot), expiration: 9e12, creation: 1 }),
  );
}
