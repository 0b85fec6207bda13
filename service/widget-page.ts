/*
 * Builds one static page on which the behaviours of the widget kit can be tried. Small helpers
 * return pieces of HTML whose class names and data attributes tell the kit what an element does,
 * and answerWidgetPage puts them together. The helpers nest: a menu goes into a button, and a tree
 * menu can be an item of another. They insert their arguments unescaped, which suits the constant
 * texts given here. Text from a request would have to be escaped first.
 */
import type { Answer } from './answers';
import type { ReceivedRequest } from './received-request';

/**
 * Menus, cards and dialogs start hidden by classes here, so these names must match those in the
 * markup below. The layers are ordered by `z-index`: iframes 2, menus and cards 3, a dialog's
 * background 4, the dialog 5, tooltips 6. Sides that depend on the direction of the text use
 * `inset-inline` and `text-align: start`, so they turn around with `?dir=rtl`.
 */
const sheet = `
body { margin: 0; padding: 12px; font: 15px/1.4 sans-serif; color: #111; background: #fff }
h2 { margin: 20px 0 8px; font-size: 15px }
button, .row { min-height: 40px; font: inherit }
button { padding: 0 14px; border: 1px solid #999; border-radius: 4px; background: #f4f4f4 }
button:focus, a:focus, ul:focus, [tabindex]:focus { outline: 2px solid #06c }
.row { display: flex; flex-wrap: wrap; justify-content: space-between }
.row > * { margin: 0 8px 8px 0 }
ul { list-style: none; margin: 0; padding: 0 }
.hid, .zv-uix-menu-content-hidden, .zv-uix-clickcard-content, .zv-uix-hovercard-content { display: none }
.zv-uix-button-toggled, .zv-uix-button-active { background: #cde }
.panel, .zv-uix-button-menu, .zv-uix-menu-content, .zv-uix-clickcard-card-border, .zv-uix-hovercard-card-border,
.zv-dialog-fg { box-sizing: border-box; border: 1px solid #999; background: #fff; box-shadow: 0 2px 8px #0004 }
.zv-uix-button-menu, .zv-uix-menu-content, .zv-uix-clickcard-card, .zv-uix-hovercard-card { position: absolute; z-index: 3 }
.zv-uix-button-menu { overflow: auto }
.zv-uix-button-menu-item, .zv-uix-menu-content a, .zv-uix-menu-content button { display: block; width: 100%;
  box-sizing: border-box; padding: 9px 14px; border: 0; color: inherit; background: none; text-align: start;
  text-decoration: none; cursor: pointer; white-space: nowrap }
li:hover, td:hover, .zv-uix-button-menu-item-highlight, .zv-uix-kbd-nav-highlight { background: #def }
.zv-uix-button-menu-item-selected, .zv-ui-menu-item-checked { font-weight: bold }
.zv-ui-menu-item-checked-hid { visibility: hidden }
.zv-uix-menu .zv-uix-menu .zv-uix-menu-content, .zv-uix-menu-content .zv-uix-menu-content { position: static }
iframe { border: 0; z-index: 2 }
.zv-uix-clickcard-card-body, .zv-uix-hovercard-card-body { width: 200px; padding: 12px }
.zv-uix-card-border-arrow, .zv-uix-card-body-arrow { position: absolute; width: 8px; height: 8px; background: #999 }
.zv-uix-card-border-arrow-horizontal { inset-inline-start: -5px }
.zv-uix-card-border-arrow-vertical { top: -5px }
.zv-uix-card-body-arrow { display: none }
.zv-uix-clickcard-card:not(.zv-uix-clickcard-card-flip) .zv-uix-card-border-arrow-horizontal,
.zv-uix-hovercard-card:not(.zv-uix-hovercard-card-flip) .zv-uix-card-border-arrow-horizontal { inset-inline: auto -5px }
.zv-uix-tooltip-tip { position: absolute; z-index: 6; pointer-events: none }
.zv-uix-tooltip-tip-body { position: absolute; bottom: 6px; padding: 4px 8px; color: #fff; background: #222;
  white-space: nowrap }
.zv-uix-tooltip-tip-reverse .zv-uix-tooltip-tip-body { top: 6px; bottom: auto }
.zv-uix-tooltip-normal-wrap { white-space: normal }
.zv-uix-tooltip-tip-arrow { position: absolute; bottom: 0; border: 5px solid transparent; border-top-color: #222;
  border-bottom: 0 }
.zv-uix-tooltip-tip-reverse .zv-uix-tooltip-tip-arrow { top: 0; bottom: auto; border: 5px solid transparent;
  border-bottom-color: #222; border-top: 0; width: 0; height: 0 }
.zv-uix-tooltip-arialabel { position: absolute; width: 1px; height: 1px; overflow: hidden; clip: rect(0 0 0 0) }
.zv-dialog { position: fixed; z-index: 5; top: 0; right: 0; bottom: 0; left: 0 }
.zv-dialog-base { display: flex; height: 100%; align-items: center; justify-content: center }
.zv-dialog-fg { max-width: 300px; padding: 16px }
.zv-dialog-bg { position: absolute; z-index: 4; top: 0; left: 0; width: 100%; background: #0008 }
.zv-subscription-button-disabled-mask-container { opacity: .5 }
.zv-uix-subscription-button::after { content: 'Subscribe' }
.zv-uix-button-subscribed-default::after { content: 'Subscribed' }
.zv-uix-button-subscribe-default { color: #fff; background: #c00 }
`;

const langs = ['English', 'Deutsch', 'Français'];

/**
 * `content` goes inside the button, after its label. That is how the result of makeMenu becomes
 * part of the button that opens it.
 */
function makeButton(title: string, classes: string, attributes = '', content = ''): string {
  return `<button class="zv-uix-button ${classes}" ${attributes}><span class="zv-uix-button-content">${title}</span>${content}</button>`;
}

/**
 * The class `hid` keeps the list out of sight at first. Each text is wrapped in an element with
 * the item class: the three languages give three rows.
 */
function makeMenu(items: string[]): string {
  const rows = items.map((item) => `<li><span class="zv-uix-button-menu-item">${item}</span></li>`);
  return `<ul class="zv-uix-button-menu hid">${rows.join('')}</ul>`;
}

/**
 * Unlike makeMenu, this adds no class and no wrapper to an item. An item can therefore be a link,
 * a button or a whole makeTreeMenu, which makes a submenu.
 */
function makeItems(...items: string[]): string {
  return `<ul>${items.map((item) => `<li>${item}</li>`).join('')}</ul>`;
}

/**
 * The trigger and the content share one parent, which ties them together. When one of these menus
 * stands in the content of another, the sheet gives its content a static position, so it opens
 * within the outer menu instead of floating over it. `classes` goes on the parent and selects
 * variants, such as `zv-uix-menu-hover`.
 */
function makeTreeMenu(id: string, title: string, content: string, classes = ''): string {
  return `<div class="zv-uix-menu ${classes}" id="${id}"><button class="zv-uix-menu-trigger">${title}</button>
<div class="zv-uix-menu-content zv-uix-menu-content-hidden">${content}</div></div>`;
}

/**
 * `name` is part of each class as well as the label: "clickcard" gives `zv-uix-clickcard`,
 * `zv-uix-clickcard-target` and `zv-uix-clickcard-content`. A new name needs its own rules in the
 * sheet, or its content would be visible from the start.
 */
function makeCard(name: string, id: string, attributes: string, content: string): string {
  return `<span class="zv-uix-${name}" id="${id}"><button class="zv-uix-${name}-target" ${attributes}>A ${name}</button>
<span class="zv-uix-${name}-content">${content}</span></span>`;
}

/**
 * Starts hidden, like the button menus. The empty element at the end can take the focus and
 * follows the content, so the Tab key reaches it after the dialog's last control.
 */
function makeDialog(title: string, content: string): string {
  return `<div class="zv-dialog hid"><div class="zv-dialog-base"><div class="zv-dialog-fg" role="dialog">
<div class="zv-dialog-fg-content zv-dialog-content"><h2 class="zv-dialog-title">${title}</h2>${content}</div></div>
<div class="zv-dialog-focus-trap" tabindex="0"></div></div></div>`;
}

/**
 * Both buttons have the class for dismissing. Only the second has the class that marks the choice
 * to unsubscribe, so that class tells the two answers apart.
 */
const confirmation = makeDialog(
  'Unsubscribe?',
  `<button class="zv-dialog-dismiss">Cancel</button>
<button class="zv-dialog-dismiss overlay-confirmation-unsubscribe-button">Unsubscribe</button>`,
);

/**
 * The button has no text of its own: the sheet adds "Subscribe" or "Subscribed" by class. The page
 * contains this markup twice with the same channel id, so a change to the channel concerns both
 * buttons.
 */
const subscribeButton = `<button class="zv-uix-subscription-button zv-uix-button-subscribe-default"
data-style-type="default" data-channel-external-id="UClocal" data-show-unsub-confirm-dialog="true"
data-show-unsub-confirm-time-frame="always"></button>`;

/** A page with markup for every behaviour of the widget kit. `?dir=rtl` lays it out from right to left. */
export function answerWidgetPage({ url }: ReceivedRequest): Answer {
  // Any value other than "rtl" gives "ltr", so the argument itself doesn't get into the HTML.
  const direction = url.searchParams.get('dir') === 'rtl' ? 'rtl' : 'ltr';
  // `LOGGED_IN` depends on whether `signedout` is present, not on its value: even `?signedout=0`
  // gives false. The inline script sets `zv` before the kit's script loads, and that script stands
  // after the markup, so the elements exist when it runs.
  return {
    status: 200,
    type: 'text/html; charset=utf-8',
    body: `<!DOCTYPE html>
<html lang="en" dir="${direction}">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>The widget kit</title>
<style>${sheet}</style>
<body dir="${direction}">
<h2>Buttons with menus</h2>
<div class="row">
${makeButton('Language', '', 'id="language" data-button-menu-indicate-selected="true"', makeMenu(langs))}
${makeButton('Bold', '', 'id="bold" data-button-toggle="true"')}
<span class="zv-uix-button-group" data-button-toggle-group="optional">
${makeButton('Left', '', 'data-button-toggle="true"')}${makeButton('Right', '', 'data-button-toggle="true"')}</span>
${makeButton('Edge', '', 'id="edge"', makeMenu(['A menu that is wider than its button', 'Another item']))}
</div>
<h2>Menus in menus</h2>
<div class="row">
${makeTreeMenu(
  'file',
  'File',
  makeItems(
    '<a href="#new" class="zv-uix-menu-close-on-select">New</a>',
    makeTreeMenu('recent', 'Recent', makeItems('<a href="#one">One</a>', '<a href="#two">Two</a>')),
    '<a href="#close">Close</a>',
  ),
)}
${makeTreeMenu(
  'view',
  'View',
  makeItems(
    ...['Large', 'Small'].map(
      (size, i) => `<button>${size} <span class="zv-ui-menu-item-checked${i ? '-hid' : ''}">✓</span></button>`,
    ),
  ),
  'zv-uix-menu-checked zv-uix-menu-flipped',
)}
${makeTreeMenu('more', 'Rest here', makeItems('<a href="#more">More</a>'), 'zv-uix-menu-hover')}
</div>
<h2>Cards, tips and dialogs</h2>
<div class="row">
${makeCard('clickcard', 'click', 'data-position="bottomright"', '<a href="#card">A link in the card</a> <button class="zv-uix-clickcard-close">Close</button>')}
${makeCard('hovercard', 'hover', 'data-position="bottomright" data-orientation="vertical"', 'It stays while the pointer is on it.')}
<button class="zv-uix-tooltip" id="tip" title="A tip">With a tip</button>
<span class="zv-uix-overlay"><button class="zv-uix-overlay-target" id="open">A dialog</button>
${makeDialog('A dialog', '<p><input aria-label="Name"> <button class="zv-uix-overlay-close">Done</button></p>')}</span>
</div>
<h2>Two subscribe buttons of one channel</h2>
<div class="row zv-uix-button-subscription-container">${subscribeButton}${subscribeButton}
<span class="unsubscribe-confirmation-overlay-container zv-uix-overlay">${confirmation}</span></div>
<div id="body-container"></div>
<p><a href="/">All samples</a></p>
<script>var zv = { config_: { LOGGED_IN: ${!url.searchParams.has('signedout')} } };</script>
<script src="/zvs/jsbin/widget-script.js"></script>
</body>
</html>
`,
  };
}
