import { readdirSync } from 'node:fs';
import path from 'node:path';
import esbuild from 'esbuild';
import { projectDir, srcDir } from './folders.mjs';

/**
 * Builds three style sheets: `base` for everything that is needed with the first picture, `ux` for everything except
 * ads, and `ad`.
 */
export async function buildStyleSheets(/** @type {string} */ outdir, /** @type {boolean} */ minify) {
  const sheets = readdirSync(srcDir, { recursive: true, encoding: 'utf8' }).filter((file) => file.endsWith('.css'));
  const isBelow = (/** @type {string} */ folder) => (/** @type {string} */ sheet) =>
    sheet.startsWith(folder + path.sep);
  const isForAds = isBelow('ads');
  const built = {
    base: sheets.filter(isBelow('player')),
    ux: sheets.filter((sheet) => !isForAds(sheet)),
    ad: sheets.filter(isForAds),
  };
  await Promise.all(
    Object.entries(built).map(([name, parts]) => buildStyleSheet(parts, path.join(outdir, `${name}.css`), minify)),
  );
}

/**
 * Joins the files in the order of their paths. @param {string[]} sheets @param {string} outfile @param {boolean} minify
 */
async function buildStyleSheet(sheets, outfile, minify) {
  await esbuild.build({
    absWorkingDir: projectDir,
    bundle: true,
    stdin: {
      contents: sheets
        .sort()
        .map((sheet) => `@import ${JSON.stringify(`./${sheet}`)};`)
        .join('\n'),
      resolveDir: srcDir,
      loader: 'css',
    },
    outfile,
    target: ['chrome64', 'safari11.1'],
    loader: { '.svg': 'dataurl', '.png': 'dataurl' },
    minify,
    sourcemap: true,
    logLevel: 'silent',
  });
}
