import { expect, test } from 'vitest';
import { PlayerModuleApi } from '../../player/api/module-api';
import { FakeApplication } from '../../player/app/fake-application';
import { AnnotationsModule } from './annotations-module';

const CARD = '<annotation id="a" type="card"><data>{"card_type": "simple", "title": "A"}</data></annotation>';

test.each([
  ['annotation-editor', true, 1],
  ['', undefined, 0],
])('a page with the style "%s" brings annotations of its own: %s', (ps, answer, count) => {
  const application = new FakeApplication({ ps });
  const { rootView } = application;
  rootView.insertIntoPlayerLayer = (element) => void rootView.element.appendChild(element);
  const module = new AnnotationsModule(new PlayerModuleApi(application));
  const countCards = () => rootView.element.querySelectorAll('.iv-card').length;
  expect(module.applyOption('loadCustomAnnotationsXml', `<document>${CARD}</document>`)).toBe(answer);
  expect(countCards()).toBe(count);
  module.dispose();
  expect(countCards()).toBe(0);
  application.dispose();
});
