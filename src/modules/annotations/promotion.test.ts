/*
 * Checks that a promotion whose data holds only a first text line can be built and shown in each
 * listed style, with no link, image or button text given. The other lines then become empty
 * elements, so the whole text of the box is that one line.
 */
import { expect, test } from 'vitest';
import { parseXmlDocument } from '../../base/dom/xml-documents';
import { PlayerTypes } from '../../base/values/player-numbers';
import { PlayerModuleApi } from '../../player/api/module-api';
import { FakeApplication } from '../../player/app/fake-application';
import { parseAnnotation } from './annotation-parser';
import { IvEventLogger } from './iv-event-logger';
import { PromotionAnnotation } from './promotion';

test.each(['cta', 'website', 'video', 'playlist', 'vote'])('a "%s" with no more than a text shows it', (style) => {
  const application = new FakeApplication();
  const api = new PlayerModuleApi(application);
  const host = { raiseCardStateChange() {}, raiseTeaserEvent() {} };
  const videoData = api.getVideoData()!;
  const context = { api, host, logger: new IvEventLogger(api), videoData, playerType: PlayerTypes.Main };
  const data = '<data>{"text_line_1": "Tea"}</data>';
  const source = parseXmlDocument(`<annotation id="a" type="promotion" style="${style}">${data}</annotation>`);
  const promotion = new PromotionAnnotation(context, parseAnnotation(source.documentElement)!);
  promotion.show();
  expect([promotion.visible, promotion.element.textContent]).toEqual([true, 'Tea']);
  // The promotion goes first, while the application it was built on still exists.
  promotion.dispose();
  application.dispose();
});
