/*
 * Checks how a list of ad resources becomes creatives, and how these look and behave in a real
 * page. The cases build creatives through `createResourceCreative` or `buildCompanionEntry`, set
 * properties such as the click-through URL or the ad, and only then call `getElement`, because the
 * elements are built from these properties. Several cases measure the layout with
 * `elementFromPoint` and `offsetHeight`, so they need a browser that renders. They put elements
 * into the shared body and remove them at the end, so that the next case finds the page empty.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { DomListenerGroup } from '../../../base/dom/dom-listener-group';
import { adsSdkSettings } from '../core/settings';
import { LinearCreative } from '../model/creatives';
import type { VastResource } from '../model/resource-creatives';
import { TrackingEvents } from '../model/tracking-events';
import { VastAd } from '../model/vast-ad';
import { createExtension } from '../model/vast-extensions';
import { buildCompanionEntry, createResourceCreative } from './resource-choice';

const size = { width: 480, height: 70 };
const frame: VastResource = { resourceType: 'IFrame', content: 'https://ads.example/frame?a=1' };
const html: VastResource = { resourceType: 'Html', content: '<b onclick="alert()">x</b>' };
const image: VastResource = { resourceType: 'Static', creativeType: 'image/png', content: 'https://ads.example/a.png' };
const flash: VastResource = {
  resourceType: 'Static',
  creativeType: 'application/x-shockwave-flash',
  content: 'https://ads.example/a.swf',
};

beforeEach(() => {
  adsSdkSettings.servicePlayerMode = true;
});
// Brings back the real `navigator.mimeTypes`. Otherwise the Flash plug-in that one test pretends
// to have would change which resource later tests get.
afterEach(() => vi.restoreAllMocks());

// Without a plug-in, the movie fails the first preference and there is no frame, so the markup
// wins although it comes last. The alternatives keep the order of the list: first the movie, then
// the picture.
test('a companion keeps its other forms', () => {
  const events = new TrackingEvents();
  // "start" is added twice on purpose: repeated tracking URLs must stay separate and give two
  // frames below.
  for (const name of ['creativeView', 'start', 'start']) events.addTrackingUrl(name, `https://ads.example/${name}`);
  const attributes = { id: 'a', adSlotId: 's', size };
  const entry = buildCompanionEntry(attributes, 'https://shop.example', ['click'], 2, events, [flash, image, html]);
  expect(entry.creative).toMatchObject({ resourceType: 'Html', isCompanion: true, sequence: 2 });
  expect(entry.alternatives.map(({ creative }) => creative.resource)).toEqual([flash.content, image.content]);
  expect(entry.alternatives[1]).toMatchObject({
    adSlotId: 's',
    creative: { clickTrackingUrls: ['click'], sequence: 2 },
  });

  // The `onclick` of the markup must be gone, because this element belongs to the player's own
  // document.
  const element = entry.creative.getElement();
  expect(element.innerHTML).toContain('<b>x</b>');
  const frames = Array.from(element.querySelectorAll('iframe'), ({ src }) => src.slice('https://ads.example/'.length));
  expect(frames).toEqual(['start', 'start', 'creativeView']);

  // The picture only loads where the companion is shown.
  const { creative } = entry.alternatives[1];
  expect(creative.getElement().querySelector('img')!.hasAttribute('src')).toBe(false);
  // `getHtml` sets the address only in a copy, while `getFittedElement` sets it in the element
  // that it returns.
  expect(creative.getHtml()).toContain(`src="${image.content}"`);
  expect(creative.getFittedElement().querySelector('img')!.src).toBe(image.content);
});

/** Shows markup as an overlay of this size in the page. */
function showMarkup(content: string, known = { width: 0, height: 0 }): HTMLElement {
  const creative = createResourceCreative('a', known, [{ resourceType: 'Html', content }]);
  const element = document.body.appendChild(creative.getElement());
  // As in the player, the element is only as wide as its content.
  element.style.float = 'left';
  // A page may keep all ads hidden until they start.
  document.body.style.visibility = 'hidden';
  // Measures at once instead of waiting for the animation that normally triggers it. This has to
  // work while the body is hidden, because only the visibility in a part's own style counts.
  creative.fitToContent();
  // `elementFromPoint` skips hidden elements, so the callers could find nothing without this.
  document.body.style.visibility = '';
  return element;
}

// The link is far larger than its place in both cases. With a known size, the wrapper cuts off its
// overflow. Without one, the clip path leaves 20 pixels around the content, so the point 21 pixels
// below the bottom must be outside. The link counts for at most 100 square pixels, for its single
// letter, against 300 x 50 = 15,000 in the flow, so it isn't moved into the flow.
test.each([size, { width: 0, height: 0 }])('markup keeps to its place: $width x $height', (known) => {
  const link = '<a href="#" style="position:absolute;top:0;width:999px;height:999px">x</a>';
  const element = showMarkup(`<p style="width:300px;height:50px">x</p>${link}`, known);
  const { bottom, left, top } = element.getBoundingClientRect();
  expect(element.contains(document.elementFromPoint(left + 1, top + 1))).toBe(true);
  expect(element.contains(document.elementFromPoint(left + 1, bottom + 21))).toBe(false);
  element.remove();
});

const placeAd = (style: string) => `<a style="position:absolute;width:300px;height:50px;${style}">x</a>`;
const cross = '<i style="position:absolute;right:0;top:0;background:blue">x</i>';
/**
 * Because of its maximum width, this picture has no width in a parent without one. Such ads only
 * get an area when `measure` widens the content to 300px for a moment.
 */
const picture = '<img width="300" height="50" style="display:block;max-width:100%">';

// In each case the link is the ad, and the rest is what ad servers put around it: counting pixels,
// crosses, labels, hidden texts. In the case with the hidden paragraph, the paragraph has the area
// 0 and the link 100 for its letter, so the link is taken as the ad although the paragraph comes
// first and has a larger box.
test.each([
  placeAd('bottom:70px'),
  `${placeAd('left:50%;margin-left:-150px')}<img width="1" height="1"><img style="display:none">`,
  `<div style="position:relative">${placeAd('')}</div>`,
  `<div style="position:relative;width:300px;min-height:50px">${placeAd('top:0;width:100%;height:100%')}</div>`,
  `<div style="position:relative;width:300px;padding-top:50px">${placeAd('top:0;width:100%;height:100%')}</div>`,
  `${placeAd('left:0;top:0')}<img style="width:1px;height:1px">`,
  `<i style="position:absolute;right:5px;top:5px">x</i>${placeAd('left:0;top:0;background:red')}`,
  `<div style="position:absolute;bottom:0">${placeAd('left:0;top:0')}</div>`,
  `${placeAd('background:red')}<p style="margin:0">&nbsp;</p><iframe width="1" height="1" frameborder="0"></iframe>`,
  `<p style="position:absolute;visibility:hidden;width:300px;height:250px">y</p>${placeAd('')}`,
  `<a style="position:absolute;left:0;right:0;height:50px;background:red"></a>${cross}`,
  `<a style="position:absolute;bottom:0">${picture}</a>${cross}`,
  `<a style="position:absolute;top:0;width:100%;height:100%">${picture}${cross}</a>`,
  `<a style="float:left;width:300px;height:50px">x</a>${cross}`,
  `<p style="position:absolute;left:0;right:0;top:0;margin:0;background:blue">Advertisement</p>${placeAd('top:20px;background:red')}`,
  '<a style="display:block;position:relative;overflow:hidden;width:300px;height:50px"><img style="position:absolute;width:300px;height:900px"></a>',
])('markup without a size is as large as its content, wherever this stands: %s', (content) => {
  const element = showMarkup(content);
  const link = element.querySelector('a')!;
  const { bottom, left, right, top } = link.getBoundingClientRect();
  const isAt = (x: number, y: number) => link.contains(document.elementFromPoint(x, y));
  expect(link.offsetHeight).toBe(50);
  // There may be room for a line of text, too.
  expect(element.offsetHeight).toBeLessThan(75);
  // The points lie one pixel inside two opposite corners, so both the clipping and a wrong
  // position would show. The top right corner is left out because a cross may cover it.
  expect([isAt(left + 1, top + 1), isAt(right - 1, bottom - 1)]).toEqual([true, true]);
  element.remove();
});

// Without a "top", the cross stands where the flow would put it. Once the 50 pixels of the ad are
// in the flow, that is below the ad, so `fit` has to give the cross its former distance of 0 from
// the ad's top.
test('a cross without a place of its own stays in the corner of an ad without a size', () => {
  const element = showMarkup(`<a style="position:absolute;width:100%">${picture}</a>${cross.replace('top:0;', '')}`);
  const [ad, corner] = ['a', 'i'].map((name) => element.querySelector(name)!.getBoundingClientRect());
  expect([ad.height, corner.top - ad.top]).toEqual([50, 0]);
  element.remove();
});

// The picture counts although the markup has no text. The script is removed before the check,
// which leaves an empty `div`. The text creative has no ad here, and so no extension to take its
// lines from.
test.for<[name: string, resource: Partial<VastResource>, canBeSeen: boolean]>([
  ['markup', { resourceType: 'Html', content: '<div><img src="a.png"></div>' }, true],
  ['a script', { resourceType: 'Html', content: '<div id="a"></div><script>draw(a)</script>' }, false],
  ['a page in a frame without a size', frame, false],
  ['a text that nobody has written', { resourceType: 'Static', creativeType: 'text', content: '' }, false],
])('whether there is anything to see: %s', ([, resource, canBeSeen]) => {
  const creative = createResourceCreative('a', { width: 0, height: 0 }, [resource as VastResource]);
  expect(creative.canBeSeen()).toBe(canBeSeen);
});

test.each([image, flash, frame, { ...frame, resourceType: 'Html' as const, content: '<p>a</p>' }])(
  'the id of an ad names nothing in the page: $resourceType $creativeType',
  (resource) => {
    const element = createResourceCreative('adName', size, [resource]).getElement();
    // Browsers make elements with an id available as properties of `window`, but only while they
    // are in the document. An ad could thus shadow a global variable of the page.
    document.body.append(element);
    expect('adName' in window).toBe(false);
    element.remove();
  },
);

test('a picture for sharp screens is drawn at the size that its server has told', async () => {
  // Twice the size of the creative in both directions, so the limits of 480 x 70 halve it and keep
  // its proportions.
  const canvas = Object.assign(document.createElement('canvas'), { width: 960, height: 140 });
  const content = canvas.toDataURL();
  const picture = createResourceCreative('a', size, [{ ...image, content }])
    .getElement()
    .querySelector('img')!;
  document.body.appendChild(picture);
  // The size of the picture is unknown until it has been decoded.
  await picture.decode();
  expect([picture.width, picture.height]).toEqual([480, 70]);
  picture.remove();
});

test('the plug-in decides over its movies', () => {
  expect(createResourceCreative('', size, [flash, image]).creativeKind).toBe('Image');
  // Now the movie comes first, even before the frame that precedes it in the list.
  vi.spyOn(navigator, 'mimeTypes', 'get').mockReturnValue({
    [flash.creativeType!]: { enabledPlugin: {} },
  } as unknown as MimeTypeArray);
  const creative = createResourceCreative('', size, [frame, flash]);
  Object.assign(creative, { apiFramework: 'ClickTag', clickThroughUrl: 'https://shop.example/?a&b' });
  expect(creative.id).toMatch(/_vak$/);
  expect(creative.getElement().className).toBe('flash-container');
  // The address is encoded, so that its own "&" doesn't end the variable.
  expect(creative.getElement().querySelector('embed')!.getAttribute('flashvars')).toBe(
    'clickTAG=https%3A%2F%2Fshop.example%2F%3Fa%26b',
  );
});

test('the page in a frame learns where a click leads; clicks are told to the last owner', () => {
  const creative = createResourceCreative('a', size, [frame]);
  creative.clickThroughUrl = 'https://shop.example/';
  const element = creative.getElement();
  expect(element.style.width).toBe('480px');
  const { src } = element.querySelector('iframe')!;
  // The address is encoded twice: ":" becomes "%3A" and then "%253A". After the frame has read its
  // query, the value is still encoded once.
  expect(src).toBe('https://ads.example/frame?a=1&clickTAG=https%253A%252F%252Fshop.example%252F');

  const picture = createResourceCreative('a', size, [image]);
  picture.clickThroughUrl = '#';
  // Prevents the default action, so that the click doesn't navigate the test page.
  const onClick = vi.fn((event: Event) => event.preventDefault());
  picture.setClickHandler(onClick);
  const link = picture.getElement().querySelector('a')!;
  // Each call hands the creative to another group of listeners. If the former group kept
  // listening, a single click would be reported more than once.
  picture.setCreativeEventHandler(new DomListenerGroup());
  picture.setCreativeEventHandler(new DomListenerGroup());
  link.click();
  expect(onClick).toHaveBeenCalledOnce();
});

// The value is a string from the ad's parameters: "TRUE" hides the picture in spite of its
// capitals, and "0" doesn't. A hidden picture still gets its container.
test.for([
  ['TRUE', 0],
  ['0', 1],
] as const)('with hideMaster=%s a picture shows %i images', ([hideMaster, count]) => {
  const creative = createResourceCreative('a', size, [image]);
  creative.adParameters = { hideMaster };
  expect(creative.getElement().querySelectorAll('img')).toHaveLength(count);
});

// The braces and the tag in the first line must appear as plain text, neither filled in as a
// placeholder nor parsed as markup. "0:15" is the duration of the ad's linear creative, shown over
// the picture.
test("a text ad is made of its ad's extensions", () => {
  const ad = new VastAd();
  const text = {
    line1: '{{line}} <b>',
    line2: 'two',
    line3: 'three',
    imageUrl: '/a.png',
    imageWidth: 0,
    imageHeight: 9,
  };
  ad.extensions.TextAd = createExtension(text);
  ad.creatives.push(Object.assign(new LinearCreative(), { duration: 15 }));
  const creative = createResourceCreative('a', size, [{ resourceType: 'Static', creativeType: 'text', content: '' }]);
  Object.assign(creative, { ad, clickThroughUrl: 'https://shop.example/' });
  const element = creative.getElement();
  expect(Array.from(element.querySelectorAll('a, .text-description'), (part) => part.textContent)).toEqual([
    '0:15',
    '{{line}} <b>',
    'two three',
  ]);
  // The width is measured from the layout, so the element has to be in the page first.
  document.body.appendChild(element);
  expect(creative.height).toBe(63);
  expect(creative.width).toBe(element.offsetWidth);
  expect(creative.width).toBeGreaterThan(0);
  element.remove();
});
