/*
 * Runs the legacy annotation overlay against a fake player and checks what shows, which cue ranges
 * exist and which clicks and links get through. Small XML strings are parsed into annotations and
 * added to a fresh overlay. Events from the fake player, messages on the overlay's bus, or real
 * focus and clicks then drive it. Results are read back from the DOM and the player's cue ranges.
 * Timers are faked, so a delay passes only when a test advances the clock.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { MAX_SHOWN_ANNOTATIONS } from '../../../base/values/list-limits';
import { PlayerModuleApi } from '../../../player/api/module-api';
import { FakeApplication } from '../../../player/app/fake-application';
import { VideoData } from '../../../videodata/video-data';
import { parseAnnotation } from '../annotation-parser';
import { IvEventLogger } from '../iv-event-logger';
import { LegacyAnnotations } from './legacy-annotations';
import './legacy.css';

let application: FakeApplication;
let annotations: LegacyAnnotations;

beforeEach(() => {
  vi.useFakeTimers();
  application = new FakeApplication();
  const { rootView } = application;
  // Puts the annotation layer straight into the root element, where the queries below look for it.
  // This must precede the overlay's constructor, which inserts the layer.
  rootView.insertIntoPlayerLayer = (element) => void rootView.element.appendChild(element);
  const api = new PlayerModuleApi(application);
  annotations = new LegacyAnnotations({
    api,
    host: { raiseCardStateChange: vi.fn(), raiseTeaserEvent: vi.fn() },
    logger: new IvEventLogger(api),
    videoData: new VideoData(),
    playerType: 1,
  });
});

afterEach(() => {
  // The overlay goes first, while the player that holds its listeners and cue ranges still exists.
  annotations.dispose();
  application.dispose();
  vi.useRealTimers();
});

/**
 * Each time becomes one region, so the first and last entries set the start and end. The default
 * attributes include a style because a text without one is dropped when added.
 */
const parse = (id: string, content = '', times: readonly string[] = [], attributes = 'type="text" style="popup"') => {
  const regions = times.map((t) => `<rectRegion w="10" h="10" t="${t}"/>`).join('');
  const markup = `<annotation id="${id}" ${attributes}><segment><movingRegion>${regions}</movingRegion></segment>${content}</annotation>`;
  return parseAnnotation(new DOMParser().parseFromString(markup, 'text/xml').documentElement)!;
};

const getRanges = () =>
  application.players.mainPlayer.cueRanges.getCueRanges().map(({ id, start, end }) => [id, start, end]);

/**
 * Returns ids in document order, not in the order of showing. It looks only at `display`, so
 * hiding the whole layer through `visibility` would not change the result.
 */
const getShownIds = () =>
  [...application.rootView.element.querySelectorAll<HTMLElement>('.annotation')]
    .filter(({ style }) => style.display !== 'none')
    .map((element) => element.dataset.annotation_id);

test('the first and last region span its time', () => {
  // Only `a` and `b` get a range. `c` ends at 0, `d` has no usable end and `e` has a single
  // region. A start of 0 moves the whole range by 1 ms, so `b` runs from 1 to 3001.
  const spans = { a: ['5', '7', '10'], b: ['0', '3'], c: ['0', '0'], d: ['10', 'never'], e: ['4'] };
  const added = Object.entries(spans).map(([id, times]) => parse(id, '', times));
  annotations.addAnnotations([...added, parse('unstyled', '', ['5', '10'], 'type="text"')], true);
  expect(getRanges()).toEqual([
    ['b', 1, 3001],
    ['a', 5000, 10000],
  ]);
  annotations.dispose();
  expect(getRanges()).toEqual([]);
});

/**
 * `ref` names the annotation under the pointer, not the one that holds the trigger.
 */
const onRollOver = (id: string, attributes = '') =>
  `<trigger ${attributes}><condition state="rollOver" ref="${id}"/></trigger>`;

test('each trigger has conditions and delays of its own', () => {
  const source = { a: parse('a', '', ['1']), b: parse('b', '', ['1']) };
  const shown = parse('shown', onRollOver('a', 'show_delay="true"') + onRollOver('b'), ['1']);
  annotations.addAnnotations([source.a, source.b, shown], false);
  const { bus } = annotations;
  bus.publish('annotationMouseOver', source.a);
  vi.advanceTimersByTime(1999);
  expect(getShownIds()).toEqual([]);
  vi.advanceTimersByTime(1);
  expect(getShownIds()).toEqual(['shown']);
  // The trigger for `b` has no delay and holds at once, so `shown` stays when the pointer leaves
  // `a`. It hides only when neither trigger holds.
  bus.publish('annotationMouseOver', source.b);
  bus.publish('annotationMouseOut', source.a);
  expect(getShownIds()).toEqual(['shown']);
  bus.publish('annotationMouseOut', source.b);
  expect(getShownIds()).toEqual([]);
  bus.publish('annotationMouseOver', source.a);
  // Leaving before the 2000 ms are over cancels the pending show, so nothing appears even after
  // 3000 ms.
  bus.publish('annotationMouseOut', source.a);
  vi.advanceTimersByTime(3000);
  expect(getShownIds()).toEqual([]);
});

test('annotations that show each other in a ring stop when enough are shown', () => {
  const count = MAX_SHOWN_ANNOTATIONS + 20;
  const makeTrigger = (i: number) => `<trigger><condition state="shown" ref="${(i + 1) % count}"/></trigger>`;
  // Each annotation shows when its successor does, and the last one refers back to 0. All of them
  // also react to the pointer on 0, which starts the ring.
  const ring = Array.from({ length: count }, (_, i) => parse(String(i), makeTrigger(i) + onRollOver('0'), ['1']));
  annotations.addAnnotations(ring, false);
  annotations.bus.publish('annotationMouseOver', ring[0]);
  expect(getShownIds()).toHaveLength(MAX_SHOWN_ANNOTATIONS);
  // Hiding travels round the ring too, so this call must also come to an end.
  annotations.bus.publish('annotationMouseOut', ring[0]);
});

test('long texts that show at the same time leave no room for more', () => {
  const content = `<TEXT>${'word '.repeat(600)}</TEXT><trigger><condition state="playerControlShow"/></trigger>`;
  annotations.addAnnotations(
    ['a', 'b', 'c'].map((id) => parse(id, content, ['1'])),
    false,
  );
  application.events.raiseApiEvent('onShowControls');
  // The room check adds up the texts already shown, without the one about to show. `b` therefore
  // still fits after about 3000 characters, while `c` meets about 6000 and is refused.
  expect(getShownIds()).toEqual(['a', 'b']);
});

test('an annotation takes the place of an earlier one with its id', () => {
  const whenControlsShow = '<trigger><condition state="playerControlShow"/></trigger>';
  const showControls = () => application.events.raiseApiEvent('onShowControls');
  annotations.addAnnotations([parse('a', whenControlsShow, ['1'])], false);
  showControls();
  expect(getShownIds()).toEqual(['a']);
  annotations.addAnnotations([parse('a', whenControlsShow, ['1'])], false);
  // The replacement starts hidden and does not inherit the state of the old one. Its trigger has
  // to fire again.
  expect(getShownIds()).toEqual([]);
  showControls();
  expect(getShownIds()).toEqual(['a']);
});

test('an idle annotation leaves clicks to the one that it covers, once each', () => {
  const { element } = application.rootView;
  // With the root at the corner of the viewport, client coordinates 5, 5 fall inside it. Both
  // annotations use the same region, so they overlap.
  element.style.cssText = 'position: fixed; top: 0; left: 0; pointer-events: auto';
  document.body.appendChild(element);
  const whenControlsShow = '<trigger><condition state="playerControlShow"/></trigger>';
  const cover = parse(
    'cover',
    `<TEXT>Idle</TEXT>${whenControlsShow}`,
    ['1'],
    'type="text" style="popup" closeable="false"',
  );
  annotations.addAnnotations([parse('covered', whenControlsShow, ['1']), cover], false);
  application.events.raiseApiEvent('onShowControls');
  const clicked: string[] = [];
  annotations.bus.subscribe('annotationClick', ({ id }) => clicked.push(id));
  const click = { bubbles: true, clientX: 5, clientY: 5 };
  element.querySelector('.inner-text')!.dispatchEvent(new MouseEvent('click', click));
  expect(clicked).toEqual(['covered', 'cover']);
  element.remove();
});

test('annotations that another one shows can take the focus from it, and hide when the focus is elsewhere', () => {
  const { element } = application.rootView;
  // Lets scripts focus the root, which stands for "elsewhere" below.
  element.tabIndex = -1;
  document.body.appendChild(element);
  const whenShown = (state: string, ref = '') => `<trigger><condition state="${state}" ref="${ref}"/></trigger>`;
  // A chain: the controls show `a`, `a` under the pointer or focus shows `b`, and `b` being shown
  // shows `c`.
  const triggers = { a: whenShown('playerControlShow'), b: onRollOver('a'), c: whenShown('shown', 'b') };
  annotations.addAnnotations(
    Object.entries(triggers).map(([id, trigger]) => parse(id, trigger, ['1'])),
    false,
  );
  application.events.raiseApiEvent('onShowControls');
  const getFocusedId = () => document.activeElement?.closest<HTMLElement>('.annotation')?.dataset.annotation_id;
  const moveFocus = (id: string) => {
    element.querySelector<HTMLElement>(`[data-annotation_id="${id}"] .annotation-key-target`)!.focus();
    vi.advanceTimersByTime(1);
    expect([getFocusedId(), getShownIds()]).toEqual([id, ['a', 'b', 'c']]);
  };
  // Starts with `a`, because an element that isn't displayed can't take the focus, and `b` and `c`
  // appear only once `a` has it.
  for (const id of ['a', 'b', 'c', 'b', 'a', 'c']) moveFocus(id);
  element.focus();
  vi.advanceTimersByTime(1);
  // `a` stays because the controls are still visible.
  expect(getShownIds()).toEqual(['a']);

  moveFocus('a');
  moveFocus('b');
  application.events.raiseApiEvent('onHideControls');
  expect(getShownIds()).toEqual([]);
  // The focus returns to the root when the annotation that held it hides.
  expect(document.activeElement).toBe(element);
  element.remove();
});

test('without a click, an annotation opens only pages of the service', () => {
  const open = vi.spyOn(window, 'open').mockReturnValue(null);
  const urls = ['https://www.zuvio.com/watch?v=a', 'https://other.example/'];
  const makeNote = (url: string, i: number) => {
    const link = `<action type="openUrl" trigger="shown"><url target="current" value="${url}"/></action>`;
    const trigger = '<trigger><condition state="playerControlShow"/></trigger>';
    return parse(`note${i}`, link + trigger, ['1']);
  };
  annotations.addAnnotations(urls.map(makeNote), false);
  application.events.raiseApiEvent('onShowControls');
  expect(getShownIds()).toEqual(['note0', 'note1']);
  // Both annotations show, but the `shown` action opens only the address that passes the service
  // page check. A click would skip that check.
  expect(open.mock.calls.map(([url]) => url)).toEqual(urls.slice(0, 1));
  open.mockRestore();
});
