import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { chromium } from 'playwright';
import { expect, test } from 'vitest';
import { buildPlayer, projectDir } from '../tools/build.mjs';
import { findChromium } from '../tools/set-up.mjs';

test('a module script shares the classes and the state of the core', async () => {
  const outdir = mkdtempSync(path.join(tmpdir(), 'zuvio-module-'));
  const fixture = (name: string) => path.join(projectDir, `test/fixtures/${name}.ts`);
  await buildPlayer({ outdir, minify: true }, fixture('sample-core'), [fixture('sample-module')]);
  expect(readFileSync(path.join(outdir, 'sample-module.js'), 'utf8')).not.toContain('registerDisposable');

  const browser = await chromium.launch({ executablePath: findChromium() });
  try {
    const page = await browser.newPage();
    await page.addScriptTag({ path: path.join(outdir, 'base.js') });
    await page.addScriptTag({ path: path.join(outdir, 'sample-module.js') });
    const seen = await page.evaluate(`[
      sample.module.create() instanceof sample.core.Disposable,
      sample.core.nextNumber(),
      sample.module.count(),
      sample.core.nextNumber(),
    ]`);
    expect(seen).toEqual([true, 1, 'given 2, seen 2', 3]);
  } finally {
    await browser.close();
    rmSync(outdir, { recursive: true });
  }
});
