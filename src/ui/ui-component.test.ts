/*
 * Checks how templates become elements, how bound values change them later and what is left after
 * disposal. Most tests compare the resulting HTML as text, so the order of attributes and children
 * counts too. The last one covers menu rows, which build on the same classes and add a message
 * about their size.
 */
import { expect, test, vi } from 'vitest';
import { MenuItem, makeMenuItemTemplate } from './menu-item';
import { PublishingUiElement, UiComponent, UiElement, type UiTemplate, type UiValue } from './ui-component';

// Each row has a name, a template and the expected HTML. A null attribute is left out, while false
// and 0 are written as text. An attribute that consists of a binding is absent until it gets a
// value, but an empty list of classes still leaves an empty class attribute.
test.each<[string, UiTemplate, string]>([
  ['text goes before children', { tag: 'p', text: 'a\nb', children: ['c'] }, '<p>a\nb</p>'],
  ['markup stays text', { tag: 'p', text: '<b>' }, '<p>&lt;b&gt;</p>'],
  [
    'bindings start empty',
    { tag: 'p', class: '{{kind}}', text: '{{text}}', attributes: { title: '{{t}}' } },
    '<p></p>',
  ],
  ['classes without entries', { tag: 'p', classes: [] }, '<p class=""></p>'],
  [
    'attribute values',
    { tag: 'a', classes: ['x', 'y'], attributes: { draggable: false, tabindex: 0, href: null } },
    '<a class="x y" draggable="false" tabindex="0"></a>',
  ],
  [
    'addresses that could run as a script',
    { tag: 'a', attributes: { href: 'javascript:a()' }, children: [{ tag: 'iframe', attributes: { src: 'data:,a' } }] },
    '<a href="about:invalid#zv"><iframe src="about:invalid#zv"></iframe></a>',
  ],
  [
    'all kinds of children',
    { tag: 'p', children: ['a', null, '', new UiComponent({ tag: 'b' }), { tag: 'i', text: 'c' }] },
    '<p>a<b></b><i>c</i></p>',
  ],
])('a template is built: %s', (_name, template, html) => {
  expect(new UiComponent(template).element.outerHTML).toBe(html);
});

// Unlike a template's own text, a value set later gets its line breaks as br elements. Components
// and DOM nodes are inserted as they are; a plain object is turned into a string, even if it looks
// like a template or a component.
test.each<[UiValue, string]>([
  ['one\ntwo', 'one<br>two'],
  [0, '0'],
  [null, ''],
  [['a', null, new UiComponent({ tag: 'i' }), document.createElement('u')], 'a<i></i><u></u>'],
  // Stored data may have the form of a template.
  [{ tag: 'img', attributes: { onerror: 'alert()' } } as unknown as string, '[object Object]'],
  [{ element: 'a' } as unknown as string, '[object Object]'],
])('a new content replaces everything that was there: %s', (value, html) => {
  // The fixed text beside the binding must go as well, not only the bound part.
  const component = new UiElement({ tag: 'p', children: ['old', '{{content}}'] });
  component.setContent(value);
  expect(component.element.innerHTML).toBe(html);
});

test('bound attributes come and go, and a replaced template brings its own bindings', () => {
  const component = new UiComponent({
    tag: 'a',
    class: '{{kind}}',
    attributes: { style: '{{style}}', href: '{{link}}' },
    children: ['{{content}}'],
  });
  // No binding has the name "unknown", and such a value is simply ignored.
  component.update({ kind: 'x y', link: '/v', style: 'color: red', unknown: 1 });
  // The new element is built by the same component, so its binding for the name is registered
  // there and the next call can fill it.
  component.updateValue('content', component.buildTemplateElement({ tag: 'b', class: 'name', text: '{{name}}' }));
  component.updateValue('name', 'Zoe');
  expect(component.element.outerHTML).toBe('<a class="x y" href="/v" style="color: red;"><b class="name">Zoe</b></a>');
  expect(component.namedElements.name.textContent).toBe('Zoe');
  // Null removes the link's attribute altogether instead of leaving it empty, which would still be
  // a link.
  component.update({ kind: null, link: null, style: null });
  expect([component.element.className, component.element.hasAttribute('href'), component.element.style.length]).toEqual(
    ['', false, 0],
  );
});

test('shadow copies lie below the drawings that they point to', () => {
  const path: UiTemplate = { tag: 'path', attributes: { d: 'M0 0' }, shadow: true };
  // The same template object is used twice, yet each path needs its own id. Otherwise both copies
  // would point to the first one.
  const { element } = new UiComponent({ tag: 'svg', children: [path, { ...path, shadow: false }, path] });
  const children = [...element.children];
  // SVG paints in document order, so the copies must come first to lie below all the drawings.
  expect(children.map(({ tagName }) => tagName)).toEqual(['use', 'use', 'path', 'path', 'path']);
  const targets = children.slice(0, 2).map((copy) => (copy as SVGUseElement).href.baseVal);
  expect(targets).toEqual([`#${children[2].id}`, `#${children[4].id}`]);
  expect(new Set(targets).size).toBe(2);
});

test('a disposed element leaves the page, its listeners and its subscribers', () => {
  const parent = document.createElement('div');
  parent.append('a', 'b');
  const element = new PublishingUiElement({ tag: 'i' });
  const handler = vi.fn();
  // An index beyond the last child appends the element. Attaching it again moves it.
  element.attachTo(parent, 9);
  expect(parent.lastChild).toBe(element.element);
  element.attachTo(parent, 0);
  expect(parent.firstChild).toBe(element.element);
  const record = element.listen('click', handler);
  element.listenOn(parent, 'click', handler);
  element.subscribe('done', handler);
  element.element.click();
  // One click gives two calls, because it bubbles from the element to the parent. In both, the
  // handler's this is the component and not a DOM node.
  expect(handler.mock.contexts).toEqual([element, element]);
  // Removes only the first listener. The one on the parent is left for the disposal to remove.
  element.unlisten(record);
  element.dispose();
  parent.click();
  element.element.click();
  // After disposal, publishing returns false and subscribing returns 0. The count is still 2, so
  // neither the later clicks nor the message reached the handler.
  expect([element.publish('done'), element.subscribe('done', handler), handler.mock.calls.length]).toEqual([
    false,
    0,
    2,
  ]);
  expect(parent.innerHTML).toBe('ab');
});

test('menu rows tell when their content changes', () => {
  // The given role replaces the default one, and the given class stands before the row's own.
  const item = new MenuItem(makeMenuItemTemplate({ role: 'menuitemcheckbox' }, ['own']), 3, 'Loop');
  expect(item.element.outerHTML).toBe(
    '<div class="own zvp-menuitem" role="menuitemcheckbox" tabindex="0">' +
      '<div class="zvp-menuitem-label">Loop</div><div class="zvp-menuitem-content"></div></div>',
  );
  // Subscribes only now, so the message for the label that the constructor set isn't counted.
  const measure = vi.fn();
  item.subscribe('size-change', measure);
  item.setContent('On');
  // A name without a binding also sends the message, since the row doesn't check whether anything
  // changed. That makes two.
  item.updateValue('unbound', '');
  expect(measure).toHaveBeenCalledTimes(2);
  expect(makeMenuItemTemplate({}, [], true)).toMatchObject({ tag: 'a', attributes: { tabindex: null } });
});
