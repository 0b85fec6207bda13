import { isBrisaOnDravon } from '../../base/page/user-agent';
import type { Size } from '../../base/values/geometry';
import { defaultPlayerSizes } from '../../streaming/quality/quality-constraint-policy';
import type { PlayerConfig } from '../../videodata/player-config';
import type { ApplicationContext } from '../app/application-context';
import type { PlayerRootElement } from './root-element';

type LayoutSizes = readonly (readonly [query: string, size: Size])[];

/** Sizes of the player in the layouts of the watch page. The first media query that matches is used. */
const watchPageSizes: LayoutSizes = [
  ['(max-width: 656px)', { width: 426, height: 240 }],
  ['(min-width: 1720px) and (min-height: 980px)', { width: 1280, height: 720 }],
  ['(min-width: 1294px) and (min-height: 630px)', { width: 854, height: 480 }],
  ['(min-width: 657px)', { width: 640, height: 360 }],
];

function chooseLayoutSizes(config: PlayerConfig): LayoutSizes {
  if (!config.isWatchPagePlayer() || config.playerStyle === 'torvik') return [];
  return config.playerStyle === 'desktop-palmir' ? defaultPlayerSizes : watchPageSizes;
}

/** Finds out how large the player is, if possible without measuring its element. */
export class PlayerSize {
  private readonly layoutSizes: readonly { query: MediaQueryList; size: Size }[];
  private windowQuery: MediaQueryList | undefined;
  private windowQueryText = '';

  constructor(
    private readonly view: Pick<PlayerRootElement, 'element' | 'internalSize' | 'useFastSizing'>,
    private readonly application: ApplicationContext,
  ) {
    this.layoutSizes = chooseLayoutSizes(application.config).map(([query, size]) => ({
      query: window.matchMedia(query),
      size,
    }));
  }

  computePlayerSize(): Size {
    return this.getKnownSize() ?? { width: this.view.element.clientWidth, height: this.view.element.clientHeight };
  }

  private getKnownSize(): Size | null {
    const { config, visibility, widescreen } = this.application;
    const isFullscreen = visibility.isFullscreen();
    if (isFullscreen && isBrisaOnDravon()) return { width: window.outerWidth, height: window.outerHeight };
    if (isFullscreen || config.fillsWindow) return this.getWindowSize();

    const { internalSize, useFastSizing } = this.view;
    if (internalSize.width >= 0 && internalSize.height >= 0) return { ...internalSize };
    const layout = useFastSizing && !widescreen && this.layoutSizes.find(({ query }) => query.matches);
    return layout ? { ...layout.size } : null;
  }

  /**
   * Returns the window's inner size. Returns null if a media query doesn't confirm this size: some browsers update it
   * late, or include the scroll bars.
   */
  private getWindowSize(): Size | null {
    const { innerWidth: width, innerHeight: height } = window;
    const text = `(width: ${width}px) and (height: ${height}px)`;
    if (text !== this.windowQueryText) {
      this.windowQuery = window.matchMedia(text);
      this.windowQueryText = text;
    }
    return this.windowQuery?.matches ? { width, height } : null;
  }
}
