import { nowMs } from '../../../base/page/page-clock';
import { OneShotTimer } from '../../../base/timing/timers';
import type { ApplicationContext, StatsPanel as StatsPanelContract } from '../../../player/app/application-context';
import { UiElement, type UiTemplate } from '../../../ui/ui-component';
import { HorizonChart } from './horizon-chart';
import { type StatsSource, statsRows } from './stats-texts';

const REFRESH_MS = 500;
/** If a refresh takes longer than this, the next one waits for `RARE_REFRESH_MS`, to spare a slow device. */
const SLOW_REFRESH_MS = 25;
const RARE_REFRESH_MS = 5000;

const CHART_WIDTH = 300;
const CHART_HEIGHT_IN_EM = 1;
const CHART_COLUMNS = 150;

/** A panel with technical facts about the playback, for viewers and support. Opened from the context menu. */
export class StatsPanel extends UiElement implements StatsPanelContract {
  private readonly charts: readonly (HorizonChart | undefined)[];
  private readonly refreshTimer = this.registerDisposable(new OneShotTimer(this.updateStatsPanel, REFRESH_MS, this));

  constructor(private readonly application: ApplicationContext) {
    const charts = statsRows.map(
      ({ chart }) => chart && new HorizonChart(CHART_WIDTH, CHART_HEIGHT_IN_EM, CHART_COLUMNS, chart),
    );
    super({
      tag: 'div',
      class: 'html5-video-info-panel',
      children: [
        {
          tag: 'button',
          classes: ['html5-video-info-panel-close', 'zvp-button'],
          attributes: { title: 'close', 'aria-label': 'close' },
          text: '[x]',
        },
        {
          tag: 'div',
          class: 'html5-video-info-panel-content',
          children: statsRows.map(({ label }, i) => makeRow(label, i, charts[i])),
        },
      ],
    });
    this.charts = charts;
    for (const chart of charts) if (chart) this.registerDisposable(chart);
    this.listenOn(this.namedElements['html5-video-info-panel-close'], 'click', () => this.hide());
  }

  /** Shows the panel. If it is open already, brings its texts up to date. */
  override show(): void {
    super.show();
    this.updateStatsPanel();
    // Plans the next refresh after the normal interval, even if this one was slow: the first refresh takes long on any
    // device.
    this.refreshTimer.start();
  }

  override hide(): void {
    super.hide();
    this.stop();
  }

  start(): void {
    if (!this.refreshTimer.isActive()) this.updateStatsPanel();
  }

  stop(): void {
    this.refreshTimer.stop();
  }

  private updateStatsPanel(): void {
    const startTime = nowMs();
    const { application } = this;
    const player = application.players.presentingPlayer ?? application.players.mainPlayer;
    const source: StatsSource = {
      application,
      player,
      videoData: player.videoData,
      format: player.quality.shown.get(),
    };
    statsRows.forEach(({ describe, isShown, chart }, i) => {
      const shown = isShown?.(source) ?? true;
      this.update({ [`text${i}`]: describe(source), [`style${i}`]: shown ? '' : 'display: none' });
      if (chart) this.charts[i]?.drawHorizonChartSamples(player.sampler.drainStatSamples(chart.stat));
    });
    const isSlow = nowMs() - startTime > SLOW_REFRESH_MS;
    this.refreshTimer.start(isSlow ? RARE_REFRESH_MS : REFRESH_MS);
  }
}

function makeRow(label: string, i: number, chart: HorizonChart | undefined): UiTemplate {
  return {
    tag: 'div',
    attributes: { style: `{{style${i}}}` },
    children: [
      { tag: 'div', text: label },
      { tag: 'span', children: [chart, { tag: 'span', text: `{{text${i}}}` }] },
    ],
  };
}
