/*
 * Draws samples into a HorizonChart and checks both ways of drawing: by the canvas's pixels, and
 * by the styles of the elements that replace it.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { HorizonChart } from './horizon-chart';

const WIDTH = 8;
const HEIGHT = 16;
const scale = { thresholds: [0, 100, 200], colours: ['#000000', '#ff0000', '#0000ff'] };

afterEach(() => vi.restoreAllMocks());

/**
 * Returns the colours in one column of the chart from top to bottom, each with its height, or '' if nothing is drawn.
 */
function readCanvas(chart: HorizonChart, column: number): string {
  const canvas = chart.element.querySelector('canvas')!;
  // Four columns share 8 pixels, so each is 2 wide and starts at 2 * column.
  const { data } = canvas.getContext('2d')!.getImageData(2 * column, 0, 1, canvas.height);
  const colours = Array.from({ length: canvas.height }, (_, y) => {
    const [red, , blue, alpha] = data.slice(4 * y, 4 * y + 4);
    if (!alpha) return '';
    return red ? 'red' : blue ? 'blue' : 'black';
  });
  const names = colours.filter((colour, y) => colour && colour !== colours[y - 1]);
  return names.map((name) => `${name} ${colours.filter((colour) => colour === name).length}`).join();
}

test('a column shows its sample by two colours; the one after the newest is empty', () => {
  const chart = new HorizonChart(WIDTH, 1, 4, scale);
  Object.assign(chart.element.style, { height: `${HEIGHT}px` });
  // Outside the document, clientHeight would be 0 and the chart would fall back to 24 pixels.
  document.body.append(chart.element);
  const read = () => [0, 1, 2, 3].map((column) => readCanvas(chart, column));
  chart.drawHorizonChartSamples([25, 150, Number.NaN]);
  // 25 is a quarter of the first band, so 4 of 16 pixels are red. 150 is halfway through the
  // second. NaN is drawn as 0.
  expect(read()).toEqual(['black 12,red 4', 'red 8,blue 8', 'black 16', '']);
  // 9999 goes into the last column and is limited to a full band. The 0 wraps round to the first
  // column, and the second is cleared as the gap.
  chart.drawHorizonChartSamples([9999, 0]);
  expect(read()).toEqual(['black 16', '', 'black 16', 'blue 16']);
  chart.dispose();
});

test('without a canvas the columns are elements', () => {
  vi.spyOn(HTMLCanvasElement.prototype, 'getContext').mockReturnValue(null);
  const chart = new HorizonChart(16, 1, 8, scale);
  chart.drawHorizonChartSamples([150]);
  // Eight columns of 2 pixels become two elements of 8. This chart has the fallback height of 24,
  // of which 150 fills half.
  const [first, second, ...others] = Array.from(chart.element.children, (column) => (column as HTMLElement).style);
  expect(others).toEqual([]);
  expect([first.height, first.backgroundColor, first.borderTop]).toEqual([
    '12px',
    'rgb(0, 0, 255)',
    '12px solid rgb(255, 0, 0)',
  ]);
  expect([second.left, second.height]).toEqual(['8px', '0px']);
});
