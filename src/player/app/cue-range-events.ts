import { PlayerTypes } from '../../base/values/player-numbers';
import { CueRange, type CueRangeOptions } from '../cues/cue-range';
import type { PlayerType } from '../video/player-context';
import type { ApplicationContext } from './application-context';

const CHAPTER_MARKERS = 'appchaptermarker';

/**
 * The events that report cue ranges to the host page. TV clients need them, because they draw the ranges' markers
 * themselves.
 */
const apiEventNames = {
  cuerangemarkersupdated: 'onCueRangeMarkersUpdated',
  cuerangesadded: 'onCueRangesAdded',
  cuerangesremoved: 'onCueRangesRemoved',
} as const;

/** A chapter, as the service describes it. Any field may be missing. */
interface ChapterMarker {
  playerChapterMarkerRenderer?: {
    startTimeMs?: number | string;
    endTimeMs?: number | string;
    color?: number;
    tooltip?: unknown;
    icons?: { thumbnails?: { url: string }[] }[];
  };
}

/** Adds cue ranges to the players, and reports which ones were added or removed. */
export class CueRangeEvents {
  constructor(private readonly application: ApplicationContext) {}

  /** Marks the video's chapters on the progress bar. Removes the marks of earlier chapters. */
  addChapterMarkers(): void {
    const { config, players } = this.application;
    this.removeChapterMarkers();
    if (!config.experiments.isEnabled('enable_player_chapter_markers')) return;
    const ranges: CueRange[] = [];
    (players.getVideoData().chapterMarkers as ChapterMarker[]).forEach((marker, position) => {
      const range = createChapterRange(marker, position);
      if (range) ranges.push(range);
    });
    this.addCueRangesToPlayer(ranges, PlayerTypes.Main);
  }

  removeChapterMarkers(): void {
    const ranges = this.application.players.mainPlayer.cueRanges.removeCueRangesInNamespace(CHAPTER_MARKERS);
    if (ranges.length) this.publishCueRangeEvent('cuerangesremoved', ranges);
  }

  /** Adds a cue range for the host page. `start` and `end` are in seconds. */
  addApiCueRange(id: string, start: number, end: number, color?: number, type?: string): true {
    const options = { ...chooseMarker(color, type), id, namespace: 'appapi' };
    this.addCueRangesToPlayer([new CueRange(start * 1000, end * 1000, options)], PlayerTypes.Main);
    return true;
  }

  addCueRangesToPlayer(ranges: readonly CueRange[], type?: PlayerType): void {
    const { players } = this.application;
    const player = players.getPlayerByType(type);
    if (!player) return;
    player.cueRanges.addCueRanges(ranges);
    if (!type || type === players.computePresentingPlayerType()) this.publishCueRangeEvent('cuerangesadded', ranges);
  }

  publishCueRangeEvent(name: keyof typeof apiEventNames, ranges: readonly CueRange[]): void {
    const { config, events } = this.application;
    events.raiseInternalEvent(name, ranges);
    const drawsMarkers = config.isTvClient() || config.isLiveTvWebClient() || config.clientInfo.c === 'WEB_SEMBLA';
    if (drawsMarkers) events.raiseApiEvent(apiEventNames[name], ranges);
  }
}

function createChapterRange(marker: ChapterMarker, position: number): CueRange | null {
  const renderer = marker?.playerChapterMarkerRenderer;
  if (!renderer) return null;
  const start = Number(renderer.startTimeMs) || 0;
  const icons = renderer.icons?.map((icon) => icon.thumbnails?.[0]?.url ?? '').filter(Boolean);
  return new CueRange(start, Number(renderer.endTimeMs ?? start), {
    id: `__chapterMarker${position}__`,
    namespace: CHAPTER_MARKERS,
    style: 'zvp-chapter-marker',
    visible: true,
    color: renderer.color,
    tooltip: renderer.tooltip,
    icons,
  });
}

function chooseMarker(color: number | undefined, type: string | undefined): CueRangeOptions {
  if (type === 'chapter') return { style: 'zvp-chapter-marker', visible: true };
  if (typeof color !== 'number') return {};
  return type === 'ad'
    ? { style: 'zvp-ad-progress', visible: true }
    : { style: 'zvp-time-marker', visible: true, color };
}
