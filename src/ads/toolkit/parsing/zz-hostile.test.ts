/*
 * Measures how long `parseVastAds` takes for one ad that has 40,000 copies of each of several
 * repeated elements, and checks that it still gives exactly one ad. The duration is only logged;
 * the one limit on time is the 60 seconds for the whole test.
 */
import { expect, test } from 'vitest';
import { parseXmlDocument } from '../../../base/dom/xml-documents';
import { parseVastAds } from './vast-parser';
test('big', () => {
  const n = 40000;
  const rep = (f: (i: number) => string) => Array.from({ length: n }, (_, i) => f(i)).join('');
  // The HTML is escaped, so the XML parser sees text there, not elements.
  const text = `<VAST version="3"><Ad><InLine><AdSystem>x</AdSystem><Extensions>
   ${rep(() => '<Extension><CustomTracking><Tracking event="a">b</Tracking></CustomTracking></Extension>')}
   <Extension type="infocards">${rep(() => '<card><placement show_in_endcap="1"/><event type="TYPE_ACTION_ENDCAP" base_url="a"/></card>')}</Extension>
   <Extension type="why_this_ad"><UI><config><params>${rep(() => '<targeting_reason data="a"/>')}</params></config></UI></Extension></Extensions>
   <Creatives><Creative><Linear><Icons>${rep((i) => `<Icon program="${i}"><HTMLResource>&lt;img src=x onerror=alert(1)&gt;</HTMLResource></Icon>`)}</Icons></Linear></Creative>
   <Creative><CompanionAds>${rep(() => '<Companion><HTMLResource>&lt;img src=x onerror=alert(1)&gt;</HTMLResource></Companion>')}</CompanionAds></Creative></Creatives></InLine></Ad></VAST>`;
  // Runs before the clock starts, so the logged time leaves out the XML parsing.
  const document = parseXmlDocument(text);
  const start = performance.now();
  const ads = parseVastAds(document);
  console.log('ms', performance.now() - start, text.length, ads[0].companionGroups[0].entries.length);
  expect(ads.length).toBe(1);
}, 60000);
