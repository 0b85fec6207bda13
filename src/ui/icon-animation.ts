import { Disposable } from '../base/events/disposable';
import { nowMs } from '../base/page/page-clock';
import { AnimationFrameTimer } from '../base/timing/animation-frame-timer';
import { generateElementId, type UiChild, type UiTemplate } from './ui-component';

const XLINK_NAMESPACE = 'http://www.w3.org/1999/xlink';
const MORPH_MS = 200;

/** Calls back in every frame of an animation with its progress, from 0 to 1, with a soft start and end. */
export class EasedProgressAnimator extends Disposable {
  private callback: ((progress: number) => void) | undefined;
  private startTime = 0;
  private duration = 0;
  private readonly frameTimer = this.registerDisposable(new AnimationFrameTimer(() => this.step()));

  /** Replaces a running animation. */
  startEasedProgress(callback: (progress: number) => void, duration: number): void {
    this.callback = callback;
    this.duration = duration;
    this.startTime = nowMs();
    this.step();
  }

  private step(): void {
    const t = Math.min((nowMs() - this.startTime) / this.duration, 1);
    if (t < 1) this.frameTimer.start();
    this.callback?.(1.2 * t - 1.8 * t ** 2 + 1.6 * t ** 3);
  }

  /** Morphs the first path in the element into that of the icon. Both must have the same drawing commands. */
  morphIconPath(element: Element, icon: UiTemplate): void {
    const path = element.querySelector('path');
    const target = findPath(icon);
    if (!path || !target) return;
    renameShadowedPath(element, path);
    const mixPaths = makePathMixer(path.getAttribute('d') ?? '', target);
    this.startEasedProgress((progress) => path.setAttribute('d', mixPaths(progress)), MORPH_MS);
  }
}

function findPath({ tag, attributes, children }: UiTemplate): string | undefined {
  if (tag === 'path') return String(attributes?.d ?? '');
  for (const child of children ?? []) {
    const found = isTemplate(child) ? findPath(child) : undefined;
    if (found !== undefined) return found;
  }
  return undefined;
}

const isTemplate = (child: UiChild): child is UiTemplate =>
  typeof child === 'object' && child !== null && 'tag' in child;

/** Gives the path a new id, because some browsers redraw its shadow copies only when their `href` changes. */
function renameShadowedPath(element: Element, path: Element): void {
  if (!path.id) return;
  path.id = generateElementId();
  for (const copy of Array.from(element.querySelectorAll('use'))) {
    copy.setAttributeNS(XLINK_NAMESPACE, 'href', `#${path.id}`);
  }
}

/** Returns a function that mixes two paths with the same drawing commands: 0 gives the first one, 1 the second. */
export function makePathMixer(from: string, to: string): (progress: number) => string {
  const start = tokenize(from);
  const end = tokenize(to);
  return (progress) =>
    start
      .map((token, i) => (typeof token === 'number' ? token + (Number(end[i] ?? token) - token) * progress : token))
      .join('');
}

/** Splits a path into numbers and the text between them. A lone space stays text, although `Number` makes it 0. */
function tokenize(path: string): (number | string)[] {
  return (path.match(/[\d.-]+|[^\d.-]+/g) ?? []).map((token) => (/\d/.test(token) ? Number(token) : token));
}
