import { Disposable } from '../base/events/disposable';
import { nowMs } from '../base/page/page-clock';
import { AnimationFrameTimer } from '../base/timing/animation-frame-timer';
import { generateElementId, type UiChild, type UiTemplate } from './ui-component';

const XLINK_NAMESPACE = 'http://www.w3.org/1999/xlink';
const MORPH_MS = 200;

/**
 * Calls a function in every frame of an animation with its progress, from 0 to 1. The animation starts and ends softly.
 */
export class EasedProgressAnimator extends Disposable {
  private callback: ((progress: number) => void) | undefined;
  private startTime = 0;
  private duration = 0;
  private readonly frameTimer = this.registerDisposable(new AnimationFrameTimer(() => this.step()));

  /** Starts an animation, which replaces a running one. */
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

  /**
   * Turns the first path in the element into the icon's path in an animation. Both must consist of the same drawing
   * commands.
   */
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

/**
 * Gives the path a new id: some browsers redraw the `<use>` copies that draw its shadow only if their `href` changes.
 */
function renameShadowedPath(element: Element, path: Element): void {
  if (!path.id) return;
  path.id = generateElementId();
  for (const copy of Array.from(element.querySelectorAll('use'))) {
    copy.setAttributeNS(XLINK_NAMESPACE, 'href', `#${path.id}`);
  }
}

/**
 * Returns a function that mixes two paths with the same drawing commands. For 0 it returns the first path, for 1 the
 * second, and between them a mixture.
 */
export function makePathMixer(from: string, to: string): (progress: number) => string {
  const start = tokenize(from);
  const end = tokenize(to);
  return (progress) =>
    start
      .map((token, i) => (typeof token === 'number' ? token + (Number(end[i] ?? token) - token) * progress : token))
      .join('');
}

/**
 * Splits a path into numbers and the text between them. Only a part with a digit becomes a number: `Number` would make
 * 0 out of a space.
 */
function tokenize(path: string): (number | string)[] {
  return (path.match(/[\d.-]+|[^\d.-]+/g) ?? []).map((token) => (/\d/.test(token) ? Number(token) : token));
}
