import { expect, test } from 'vitest';
import { MAX_CARDS } from '../../base/values/list-limits';
import { PlayerModuleApi } from '../../player/api/module-api';
import { FakeApplication } from '../../player/app/fake-application';
import { AnnotationsModule } from './annotations-module';

const makeCards = (count: number) =>
  Array.from({ length: count }, (_, i) => {
    return `<annotation id="${i}" type="card"><data>{"card_type": "simple", "title": "A"}</data></annotation>`;
  }).join('');

test.each([
  ['annotation-editor', 1, true, 1],
  ['annotation-editor', MAX_CARDS + 20, true, MAX_CARDS],
  ['', 1, undefined, 0],
])('a page with the style "%s" brings %i cards of its own', (ps, given, answer, count) => {
  const application = new FakeApplication({ ps });
  const { rootView } = application;
  rootView.insertIntoPlayerLayer = (element) => void rootView.element.appendChild(element);
  const module = new AnnotationsModule(new PlayerModuleApi(application));
  const countCards = () => rootView.element.querySelectorAll('.iv-card').length;
  expect(module.applyOption('loadCustomAnnotationsXml', `<document>${makeCards(given)}</document>`)).toBe(answer);
  expect(countCards()).toBe(count);
  module.dispose();
  expect(countCards()).toBe(0);
  application.dispose();
});
