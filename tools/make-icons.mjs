// Writes the icons of src/ui/icons.ts into one image with a style sheet, for players that show images instead of SVG
// drawings.
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import esbuild from 'esbuild';
import { projectDir } from './build.mjs';

const SIZE = 36;
const uiDir = path.join(projectDir, 'src/ui');

/** @typedef {import('../src/ui/ui-component').UiTemplate} UiTemplate */

const { outputFiles } = await esbuild.build({
  stdin: { contents: "export * from './icons'; export * from './icon-mode';", resolveDir: uiDir },
  bundle: true,
  format: 'esm',
  write: false,
});
/**
 * The bundle exists only in memory, so it is imported from a data URL. Everything left in `makers`
 * gets called as an icon function, so any other export of the two modules must be taken out by
 * name here.
 */
const { useSpriteIcons, areIconsSprites, ...makers } = await import(
  `data:text/javascript;base64,${Buffer.from(outputFiles[0].contents).toString('base64')}`
);

/**
 * Colours of the drawings. The player's own style sheet has no effect inside an image.
 * @type {Record<string, object>}
 */
const imageColours = {
  'zvp-svg-fill': { fill: '#fff' },
  'zvp-large-play-button-bg': { fill: '#f00', 'fill-opacity': 1 },
};

const icons = Object.values(makers)
  .map((makeIcon) => {
    // The switch is state that all makers share, so each call must come after its own setting. The
    // first call yields the classes, the second of which names the icon; the second call yields
    // the drawing. Makers without a second class are dropped below.
    useSpriteIcons(true);
    const [, name] = makeIcon().classes ?? [];
    useSpriteIcons(false);
    return { name, drawing: makeIcon() };
  })
  .filter(({ name }) => name)
  .sort((a, b) => (a.name < b.name ? -1 : 1));

// Both files find an icon by its index in the sorted list. A new icon can shift the others, so the
// image and the style sheet must be written together.
writeFileSync(path.join(uiDir, 'icons.svg'), makeSprite());
writeFileSync(path.join(uiDir, 'icons.css'), makeStyleSheet());

function makeSprite() {
  const drawings = icons.map(({ drawing }, i) => {
    const [, , width, height] = drawing.attributes.viewBox.split(' ').map(Number);
    const scale = SIZE / width;
    // Centres the drawing in its square. A viewBox of 24 × 18 gets the scale 1.5 and becomes 36 ×
    // 27, which leaves 4.5 above and below.
    const top = Number(((SIZE - height * scale) / 2).toFixed(4));
    const fill = drawing.attributes.fill ? ` fill="${drawing.attributes.fill}"` : '';
    const place = `translate(${i * SIZE} ${top}) scale(${Number(scale.toFixed(4))})`;
    return `<g transform="${place}"${fill}>${drawing.children.map(draw).join('')}</g>`;
  });
  return [
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${icons.length * SIZE} ${SIZE}">`,
    '<title>Player icons</title>',
    ...drawings,
    '</svg>\n',
  ].join('\n');
}

/** @param {UiTemplate} template @returns {string} */
function draw({ tag, class: style, attributes = {}, children = [] }) {
  // Image colours come last, so they replace a drawing's own attributes of the same name.
  const list = Object.entries({ ...attributes, ...imageColours[style ?? ''] }).map(
    ([name, value]) => ` ${name}="${value}"`,
  );
  const inner = children.map((child) => draw(/** @type {UiTemplate} */ (child))).join('');
  return `<${tag}${list.join('')}>${inner}</${tag}>`.replace('></path>', '/>');
}

function makeStyleSheet() {
  const rules = icons.map(({ name }, i) => {
    // A percentage refers to the image's width minus the element's. With five icons that is four
    // squares, so the second icon lies at 25 %, not at 20 %.
    const position = Number(((100 * i) / (icons.length - 1)).toFixed(4));
    return `.${name} {\n  background-position-x: ${position}%;\n}\n`;
  });
  return `/* Made by tools/make-icons.mjs from icons.ts. */

/* Drawings. The shadow copies lie below what they copy. */
.zvp-svg-fill {
  fill: #fff;
}

.zvp-svg-shadow {
  fill: none;
  stroke: #000;
  stroke-opacity: 0.15;
  stroke-width: 2px;
}

/* Images: one row of squares. The element around an icon gives its size. */
.zvp-icon {
  width: 100%;
  height: 100%;
  background: url("./icons.svg") 0 0 / ${icons.length * 100}% 100% no-repeat;
}

${rules.join('\n')}`;
}
