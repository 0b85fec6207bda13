/*
 * Checks the error screen's texts as HTML: which markup from the service becomes a link, and which
 * errors get a help text instead of their usual message. Contents are rendered by a real
 * component, so escaping and placeholders are tested too. The message table is filled first,
 * because the help texts are looked up there.
 */
import { beforeAll, expect, test } from 'vitest';
import { setMessages } from '../../base/page/message-table';
import { houseBrandStyles, moviesPlayerStyle } from '../../base/page/service-settings';
import { defaultMessages } from '../../player/view/messages';
import { UiComponent } from '../../ui/ui-component';
import { PlayerConfig } from '../../videodata/player-config';
import { buildLinkedText, describeError } from './error-texts';

beforeAll(() => setMessages(defaultMessages));

function render(content: Parameters<UiComponent['updateValue']>[1]): string {
  const component = new UiComponent({ tag: 'div', text: '{{content}}' });
  component.update({ content });
  return component.element.innerHTML;
}

// In the second row, the `class` before `href` keeps the link from matching, so all of its markup
// is shown as text. In the last two rows, braces from the service must not be filled in as
// placeholders.
test.each([
  [
    "Plain <a href='https://x.example/a' target='_blank'>link</a>.\nLast",
    'Plain <a href="https://x.example/a" target="_blank" rel="noopener">link</a>.<br>Last',
  ],
  [
    '<a class="x" href="/a">link</a> <b>bold</b>',
    '&lt;a class="x" href="/a"&gt;link&lt;/a&gt; &lt;b&gt;bold&lt;/b&gt;',
  ],
  ['<a href="javascript:alert(1)">{{content}}</a>', '<a href="about:invalid#zv" rel="noopener">{{content}}</a>'],
  ['{{content}}', '{{content}}'],
])("of the service's markup only plain links count: %s", (text, html) => {
  expect(render(buildLinkedText(text))).toBe(html);
});

const embedded = { is_embed: '1', loaderUrl: 'https://www.norbix.com/' };
/**
 * Leaves out the movies style, because it leads to a help text of its own.
 */
const otherStyle = [...houseBrandStyles.keys()].find((style) => style !== moviesPlayerStyle)!;

// Embedded players open the link in a new window, so the row without arguments expects no
// `target`.
test.each([
  [
    'ZVP_ERROR_GENERIC_WITHOUT_LINK',
    embedded,
    /An error occurred.*\(Playback ID: cpn\) <br><a href="\/\/\S+player_error1&amp;hl=en" target="_blank" rel="noopener">Learn More<\/a>/,
  ],
  ['ZVP_ERROR_GENERIC_WITHOUT_LINK', {}, /hl=en">Learn More/],
  ['ZVP_ERROR_GENERIC_WITHOUT_LINK', { ...embedded, ps: otherStyle }, /^the message$/],
  ['ZVP_HTML5_NO_AVAILABLE_FORMATS_FALLBACK', embedded, /\/html5" target="_blank"/],
  ['ZVP_ERROR_UNSUPPORTED_DEVICE', { ...embedded, ps: moviesPlayerStyle }, /^<span><h2>Video unavailable<\/h2>Flash/],
  ['ZVP_ERROR_GEO_FAILURE', embedded, /^the message$/],
])('the text for %s with %o', (messageKey, args, html) => {
  const error = { errorCode: 'x', messageKey, message: 'the message', subreason: '' };
  expect(render(describeError(error, new PlayerConfig(args), 'cpn'))).toMatch(html);
});
