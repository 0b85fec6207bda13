/*
 * Builds the player's core and its modules as separate scripts, and checks in a browser that they
 * work together. The first test loads two small scripts by hand. The second lets the real player
 * request a module from a local service. Both share the browser and the temporary folder, but the
 * second builds into a subfolder, so its `base.js` doesn't replace the first one.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Browser } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { LocalService } from '../service';
import { buildPlayer, playerFolder, projectDir } from '../tools/build.mjs';
import { launchBrowser } from './launch-browser';

const buildDir = mkdtempSync(path.join(tmpdir(), 'zuvio-module-'));
const fixture = (name: string) => path.join(projectDir, `test/fixtures/${name}.ts`);
let browser: Browser;

beforeAll(async () => {
  browser = await launchBrowser();
});

afterAll(async () => {
  await browser.close();
  rmSync(buildDir, { recursive: true });
});

test('a module script shares the classes and the state of the core', async () => {
  await buildPlayer({ outdir: buildDir, minify: true }, fixture('sample-core'), [fixture('sample-module')]);
  // The module must use the core's code instead of bringing a copy. With a copy of its own, the
  // `instanceof` check below would fail.
  expect(readFileSync(path.join(buildDir, 'sample-module.js'), 'utf8')).not.toContain('registerDisposable');

  const page = await browser.newPage();
  // The core has to run first, because the module builds on its classes.
  await page.addScriptTag({ path: path.join(buildDir, 'base.js') });
  await page.addScriptTag({ path: path.join(buildDir, 'sample-module.js') });
  // The entries are evaluated in order and draw from one counter: the core takes 1, the module 2,
  // and the core 3. If the module had its own counter, the last number would be 2.
  const seen = await page.evaluate(`[
    sample.module.create() instanceof sample.core.Disposable,
    sample.core.nextNumber(),
    sample.module.count(),
    sample.core.nextNumber(),
  ]`);
  expect(seen).toEqual([true, 1, 'given 2, seen 2', 3]);
});

test('a video waits for the module that it needs, but not for one that does not come', async () => {
  const service = new LocalService({ projectDir, buildDir, playerFolder });
  await service.listen();
  try {
    // The build needs the service's address, so the service must be listening already.
    const settings = { outdir: path.join(buildDir, playerFolder), localService: service.origin, minify: true };
    await buildPlayer(settings, path.join(projectDir, 'src/scripts/base'), [fixture('zvo')]);
    const script = `${service.origin}/zvs/jsbin/${playerFolder}/base.js`;
    const config = {
      args: {
        video_id: 'zvSampleAll',
        vesko_module: '1',
        is_zvo_interstitial: '1',
        is_embed: '1',
        autoplay: '1',
        controls: '0',
      },
      assets: { js: script },
    };
    const openPlayer = async () => {
      const page = await browser.newPage();
      // Opens a picture only to get a page on the service's origin that has no player yet. The
      // script and the player are then added by hand, with the settings that this test needs.
      await page.goto(`${service.origin}/vi/zvSampleAll/default.jpg`);
      await page.addScriptTag({ url: script });
      await page.evaluate(`window.player = zv.player.Application.create(document.body, ${JSON.stringify(config)})`);
      return page;
    };
    const isPlaying = 'document.querySelector("video").currentTime > 0.2';

    const page = await openPlayer();
    await page.waitForFunction('window.sampleModule && player.modules.slots.zvo === sampleModule');
    // Gives a video that doesn't wait for its module enough time to start. Without this pause, the
    // next check could pass just because playback hadn't begun yet.
    await page.waitForTimeout(500);
    expect(await page.evaluate(isPlaying)).toBe(false);
    await page.evaluate('sampleModule.finish()');
    await page.waitForFunction(isPlaying);
    // The video would use more modules, but the player doesn't request the ones that are missing in this build.
    const scripts = service.getRequests('script').filter(({ url }) => url.pathname.endsWith('.js'));
    expect(scripts.map(({ url }) => path.basename(url.pathname))).toEqual(['base.js', 'zvo.js']);

    // From now on, the request for the module fails. The new page has its own browser context, so
    // it can't take the script from the first page's cache. The video must play all the same, and
    // the slot must be `null`.
    rmSync(path.join(settings.outdir, 'zvo.js'));
    const otherPage = await openPlayer();
    await otherPage.waitForFunction(isPlaying);
    expect(await otherPage.evaluate('player.modules.slots.zvo')).toBeNull();
  } finally {
    await service.close();
  }
});
