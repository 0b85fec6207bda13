import { describe, expect, test, vi } from 'vitest';
import { DomEvent, listenDelegatedByClass, listenDomEvent, listenDomEventOnce, unlistenDomEvent } from './dom-events';
import { KeyedListenerGroup } from './keyed-listener-group';

describe('listenDomEvent', () => {
  test('an equal listener is added once, one with other options stands beside it', () => {
    const target = document.createElement('button');
    const handler = vi.fn();
    const key = listenDomEvent(target, 'click', handler);
    expect(listenDomEvent(target, 'click', handler)).toBe(key);
    const passiveKey = listenDomEvent(target, 'click', handler, { passive: true });
    expect(passiveKey).not.toBe(key);
    target.click();
    expect(handler).toHaveBeenCalledTimes(2);
    expect(handler.mock.contexts[0]).toBe(target);
    unlistenDomEvent([key, passiveKey, '', 'unknown']);
    target.click();
    expect(handler).toHaveBeenCalledTimes(2);
    expect(listenDomEvent(null, 'click', handler)).toBe('');
  });

  test('a listener for one event and the listeners of a disposed group are gone', () => {
    const target = document.createElement('button');
    const handler = vi.fn();
    listenDomEventOnce(target, 'click', handler);
    const group = new KeyedListenerGroup();
    group.listen(target, 'click', handler);
    target.click();
    expect(handler).toHaveBeenCalledTimes(2);
    group.dispose();
    target.click();
    expect(handler).toHaveBeenCalledTimes(2);
  });

  test('a delegated listener serves the nearest enabled element of its class', () => {
    const root = document.createElement('div');
    root.className = 'item';
    root.innerHTML = '<button class="item"><b>one</b></button><button class="item" disabled></button><i></i>';
    const handler = vi.fn();
    listenDelegatedByClass(root, 'press', handler, 'item');
    for (const selector of ['b', '[disabled]', 'i']) {
      root.querySelector(selector)!.dispatchEvent(new Event('press', { bubbles: true }));
    }
    expect(handler).toHaveBeenCalledTimes(1);
    expect(handler.mock.contexts[0]).toBe(root.firstChild);
    expect(handler.mock.calls[0][0].currentTarget).toBe(root.firstChild);
  });
});

test('DomEvent carries the fields of the native event and reaches it', () => {
  const text = document.createTextNode('label');
  const parent = document.createElement('p');
  parent.append(text);
  let event!: DomEvent;
  parent.addEventListener('mousedown', (native) => {
    event = new DomEvent(native);
    event.preventDefault();
    expect(native.defaultPrevented).toBe(true);
  });
  const init = { bubbles: true, cancelable: true, clientX: 12, clientY: 34, shiftKey: true, button: 2 };
  text.dispatchEvent(new MouseEvent('mousedown', init));
  expect(event).toMatchObject({ type: 'mousedown', clientX: 12, pageX: 12, pageY: 34, shiftKey: true, button: 2 });
  expect(event.target).toBe(parent);
});
