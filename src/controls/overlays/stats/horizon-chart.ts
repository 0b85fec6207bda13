import { UiElement } from '../../../ui/ui-component';
import { getDevicePixelRatio } from '../../../videodata/config-questions';

/** The chart's height in pixels before the browser has laid it out. */
const USUAL_HEIGHT = 24;
/** If the browser has no canvas, the chart consists of elements. They are slow, so each replaces this many columns. */
const COLUMNS_PER_ELEMENT = 4;

/** Describes how a sample is drawn. Between two thresholds, the column fills from below with the next colour. */
export interface ChartScale {
  readonly thresholds: readonly number[];
  /** One colour for each threshold. */
  readonly colours: readonly string[];
}

/**
 * A strip of narrow columns, one for each sample of a statistic. When the strip is full, new columns replace the old
 * ones from the left.
 */
export class HorizonChart extends UiElement {
  private position = 0;
  private height = 0;
  private readonly surface: CanvasColumns | ElementColumns;

  constructor(
    width: number,
    heightInEm: number,
    columnCount: number,
    private readonly scale: ChartScale,
  ) {
    super({ tag: 'div', class: 'zvp-horizonchart' });
    const columnWidth = Math.round(width / columnCount);
    this.element.style.width = `${columnWidth * columnCount}px`;
    this.element.style.height = `${heightInEm}em`;
    const context = document.createElement('canvas').getContext('2d');
    this.surface = context
      ? new CanvasColumns(this.element, context, columnCount, columnWidth)
      : new ElementColumns(this.element, columnCount, columnWidth);
  }

  /** Draws the columns of new samples, and leaves the others as they are. */
  drawHorizonChartSamples(samples: readonly number[]): void {
    const { surface } = this;
    const height = this.element.clientHeight || USUAL_HEIGHT;
    if (height !== this.height) surface.setHeight(height);
    this.height = height;
    for (const sample of samples) {
      this.drawColumn(sample || 0);
      this.position = (this.position + 1) % surface.count;
    }
    // Clears the next column: this gap marks the end of the newest samples.
    surface.clear(this.position);
  }

  private drawColumn(sample: number): void {
    const { thresholds, colours } = this.scale;
    let band = 0;
    while (band + 2 < thresholds.length && thresholds[band + 1] < sample) band++;
    const share = (sample - thresholds[band]) / (thresholds[band + 1] - thresholds[band]);
    this.surface.draw(this.position, Math.max(0, Math.min(1, share)), colours[band + 1], colours[band]);
  }
}

class CanvasColumns {
  private height = 0;

  constructor(
    parent: Element,
    private readonly context: CanvasRenderingContext2D,
    readonly count: number,
    private readonly width: number,
  ) {
    const { canvas } = context;
    canvas.width = count * width;
    canvas.style.width = `${count * width}px`;
    parent.appendChild(canvas);
  }

  /** Changes the height, which also clears the chart. */
  setHeight(height: number): void {
    const { canvas } = this.context;
    const density = getDevicePixelRatio() > 1 ? 2 : 1;
    this.height = height;
    canvas.height = height * density;
    canvas.style.height = `${height}px`;
    this.context.scale(1, density);
  }

  draw(position: number, share: number, colour: string, ground: string): void {
    const { context, height, width } = this;
    context.fillStyle = ground;
    context.fillRect(position * width, 0, width, height);
    context.fillStyle = colour;
    context.fillRect(position * width, height * (1 - share), width, height * share);
  }

  clear(position: number): void {
    this.context.clearRect(position * this.width, 0, this.width, this.height);
  }
}

/** Shows the columns as elements, for browsers without a canvas. */
class ElementColumns {
  readonly count: number;
  private readonly columns: HTMLElement[];
  private height = 0;

  constructor(parent: Element, count: number, width: number) {
    this.count = Math.floor(count / COLUMNS_PER_ELEMENT);
    this.columns = Array.from({ length: this.count }, (_, i) => {
      const column = document.createElement('span');
      column.style.width = `${width * COLUMNS_PER_ELEMENT}px`;
      column.style.left = `${i * width * COLUMNS_PER_ELEMENT}px`;
      return parent.appendChild(column);
    });
  }

  setHeight(height: number): void {
    this.height = height;
  }

  draw(position: number, share: number, colour: string, ground: string): void {
    const ratio = getDevicePixelRatio();
    const filled = Math.min(this.height, Math.round(this.height * share * ratio) / ratio);
    const { style } = this.columns[position];
    style.height = `${filled}px`;
    style.backgroundColor = colour;
    style.borderTop = `${this.height - filled}px solid ${ground}`;
  }

  clear(position: number): void {
    const { style } = this.columns[position];
    style.height = '0px';
    style.borderTop = '';
  }
}
