/*
 * Checks which parts of an ad's markup `cleanMarkup` keeps, which it limits and which it drops.
 * The first test covers ordinary content, the second huge or costly markup, and the third scripts,
 * handlers and styles that must not survive. Where whole results are compared, they are serialised
 * HTML, so the expected strings have the form that browsers write, such as "&amp;" for a bare "&".
 */
import { expect, test, vi } from 'vitest';
import { cleanMarkup } from './markup-cleaner';
import { INERT_AD_URL } from './templates';

function clean(markup: string): string {
  const holder = document.createElement('div');
  holder.append(cleanMarkup(markup));
  return holder.innerHTML;
}

test('texts, links, pictures and frames of an ad stay', () => {
  const markup =
    '<table width="300"><tbody><tr><td style="color: red;">Shoes &amp; <b>more</b></td></tr></tbody></table>' +
    '<iframe height="50" src="https://ads.example/b"></iframe>';
  expect(clean(markup)).toBe(markup);
  // Links don't stay entirely unchanged: the target "_top" becomes "_blank" and a `rel` is added,
  // while the picture's address without a scheme is kept.
  expect(clean('<a href="https://shop.example/?a=1&b=2" target="_top">x<img src="//ads.example/a.png"></a>')).toBe(
    '<a href="https://shop.example/?a=1&amp;b=2" target="_blank" rel="noopener">x<img src="//ads.example/a.png"></a>',
  );
});

const blurred = 'filter:blur(9px)';
/**
 * Contains single quotes on purpose. One case below therefore encloses it in double quotes, and
 * the other escapes them.
 */
const drawing = `<svg xmlns='x'><path d='${'L 1 1 '.repeat(400)}'/></svg>`;
/**
 * Makes 1001 pictures in one value. The variants below surround it with quotes, comments and
 * escapes, which must not hide the list: in each case the whole style has to go.
 */
const pictures = `background:${'url(a),'.repeat(1000)}url(a)`;

// Each row gives the number of elements that match the selector after cleaning. Of 2400 frames 10
// remain, and a `colspan` of 1000 becomes 30. A selector with `:not` and a count of 1 shows that
// the element stays while its filter goes.
test.for<[what: string, markup: string, selector: string, count: number]>([
  ['frames', '<iframe></iframe>'.repeat(2400), 'iframe', 10],
  ['pictures', '<img>'.repeat(4900), 'img', 100],
  ['cells', '<table><td colspan="1000" rowspan="2">', '[colspan="30"][rowspan="2"]', 1],
  ['long filter', `<p style="${blurred + ' blur(9px)'.repeat(30_000)}">x`, 'p:not([style*="filter"])', 1],
  ['filters', `<p style="${blurred}">x`.repeat(100), '[style*="filter"]', 10],
  ['animations', '<b style="animation:vak-shown 1ms infinite">x</b>', '[style*="animation"]', 0],
  ['columns', '<div style="column-width:1px">x', '[style*="column"]', 0],
  ['inline blocks in each other', '<b style="display:inline-block">'.repeat(500), 'b', 100],
  ['attributes', `<p ${Array.from({ length: 200_000 }, (_, i) => `a${i}`).join(' ')}>x`, 'p', 1],
  ["picture's data", `<p style="background:url(data:image/png;base64,${'A'.repeat(100_000)})">`, '[style*="AAA"]', 1],
  ['drawing', `<p style="font-family:'A B';background:url( &quot;data:,${drawing}&quot;)">`, '[style*="L 1 1"]', 1],
  ['drawing with escapes', `<p style="background:url('${drawing.replace(/'/g, "\\'")}')">`, '[style*="L 1 1"]', 1],
  ...[
    pictures,
    `quotes:'url(' '';${pictures};quotes:'' ''`,
    `/*url('*/${pictures}/*')*/`,
    `top:url(a');left:'url(';${pictures};top:''`,
    `top:\\'url(';${pictures};left:''`,
    `top:url('\n);${pictures};left:''`,
  ].map((style): [string, string, string, number] => [
    `many pictures: ${style.replace(pictures, '…')}`,
    `<p style="${style}">`,
    '[style]',
    0,
  ]),
  ['unclosed quotes', `<p style="${`url('\\'`.repeat(300_000)}">x`, 'p', 1],
])('%s: what an ad needs stays, but no more than browsers can bear', ([, markup, selector, count]) => {
  expect(cleanMarkup(markup).querySelectorAll(selector)).toHaveLength(count);
});

// A row without a second value expects that nothing remains, through the default in the callback's
// parameter.
test.for<[markup: string, cleaned?: string]>([
  ['<img src="data:," onerror="hit()">', `<img src="${INERT_AD_URL}">`],
  ['<p onclick="hit()" onpointerenter="hit()" id="player" name="x" class="zvp-button" data-a="b">x</p>', '<p>x</p>'],
  ['<a href=" jav&#x09;ascript:hit()">x</a>', `<a href="${INERT_AD_URL}" target="_blank" rel="noopener">x</a>`],
  [
    '<a href="data:text/html,<script>hit()</script>"></a>',
    `<a href="${INERT_AD_URL}" target="_blank" rel="noopener"></a>`,
  ],
  [
    '<iframe src="javascript:parent.hit()" srcdoc="<script>parent.hit()</script>"></iframe>',
    `<iframe src="${INERT_AD_URL}"></iframe>`,
  ],
  ['<div style="position:f\\69xed;top:0">x</div>', '<div style="top: 0px;">x</div>'],
  ['<div style="--a:fixed;position:var(--a)">x</div>', '<div style="--a: fixed;">x</div>'],
  ['<script>hit()</script><svg onload="hit()"><a href="javascript:hit()">x</a></svg><math><mi>x</mi></math>'],
  [
    '<style>* { display: none }</style><link rel="stylesheet" href="//a.example"><base href="//a.example"><meta http-equiv="refresh">',
  ],
  [
    '<form action="//a.example"><input name="password"></form><object data="a"></object><embed src="a"><template>x</template>',
  ],
  ['x<noscript><p title="</noscript><img src=x onerror=hit()>"></noscript>', 'x'],
])('%s', async ([markup, cleaned = '']) => {
  const hit = vi.fn();
  // Inline handlers look up names in the global scope, so a surviving one can find `hit` only as a
  // property of the window.
  Object.assign(window, { hit });
  // The holder must be in the document, because frames don't load outside it and their scripts
  // would go unnoticed.
  const holder = document.body.appendChild(document.createElement('div'));
  holder.append(cleanMarkup(markup));
  // Parses the cleaned markup again, because a page may get it as text: the result must still be safe.
  const html = holder.innerHTML;
  holder.innerHTML = html;
  expect(html).toBe(cleaned);
  // Events such as a picture's `error` fire later, not during parsing, so the test waits for a
  // frame before it checks for calls.
  await new Promise(requestAnimationFrame);
  expect(hit).not.toHaveBeenCalled();
  holder.remove();
});
