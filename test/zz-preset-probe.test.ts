/*
 * Prints which qualities the player picks and which media formats it requests when a page presets
 * a quality. It builds the player into a temporary folder, serves it locally and plays the sample
 * video once per setting, each time in a new browser context. Nothing is asserted, so the test
 * fails only when a step throws or time runs out.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { chromium } from 'playwright';
import { test } from 'vitest';
import { LocalService, sampleVideoId } from '../service';
import { build, playerFolder, projectDir } from '../tools/build.mjs';
import { findChromium } from '../tools/set-up.mjs';

test('probe', async () => {
  const buildDir = mkdtempSync(path.join(tmpdir(), 'zuvio-probe-'));
  const s0 = new LocalService({ projectDir, buildDir, playerFolder });
  // The service must listen before the build, which needs its origin.
  await s0.listen();
  const browser = await chromium.launch({
    executablePath: findChromium(),
    args: ['--autoplay-policy=no-user-gesture-required'],
  });
  await build({ localService: s0.origin, outdir: buildDir });
  // A `wait` above 0 turns autoplay off and lists what was requested before playback starts.
  // `extra` is pasted into the player's arguments as source text, so it must begin with a comma.
  const run = async (preset: string | undefined, wait: number, extra = '') => {
    const context = await browser.newContext();
    const page = await context.newPage();
    const lines: string[] = [];
    page.on('console', (m) => {
      if (/Starting format/.test(m.text())) lines.push(m.text());
    });
    // The log grows over all runs; this index marks where the current run begins.
    const before = s0.getRequests('media').length;
    // An image address gives a document of the service's origin without a player, so the stored
    // bandwidth and the preset are in place before `base.js` runs.
    await page.goto(`${s0.origin}/vi/${sampleVideoId}/default.jpg`);
    await page.evaluate(`
      localStorage.setItem('zv-player-bandwidth', JSON.stringify({ data: JSON.stringify({ delay: 2, stall: 1e-4, byterate: 3000, init: 1 }), expiration: Date.now() + 1e9, creation: Date.now() }));
      ${preset ? `window.presetting_video_quality = '${preset}';` : ''}`);
    await page.addScriptTag({ path: path.join(buildDir, playerFolder, 'base.js') });
    await page.addScriptTag({
      content: `
      document.body.innerHTML = '<div id="player" style="width: 640px; height: 360px"></div>';
      window.root = () => document.querySelector('.html5-video-player');
      zv.player.Application.create('player', { args: { el: 'embedded', is_embed: '1', rel: '0', video_id: '${sampleVideoId}', autoplay: ${wait ? "'0'" : "'1'"} ${extra} } });`,
    });
    if (wait) {
      await page.waitForTimeout(wait);
      console.log(
        'before play',
        s0
          .getRequests('media')
          .slice(before)
          .map(({ url }) => url.searchParams.get('itag'))
          .join(' '),
      );
      await page.evaluate('root().playVideo()');
    }
    const q: string[] = [];
    for (let i = 0; i < 16; i++) {
      await page.waitForTimeout(1000);
      q.push(String(await page.evaluate('root().getPlaybackQuality() + "@" + root().getCurrentTime().toFixed(1)')));
    }
    const tags = s0
      .getRequests('media')
      .slice(before)
      .map(({ url }) => url.searchParams.get('itag'));
    console.log(preset, wait, extra, lines.join(' | '), q.join(' '), '\n', tags.join(' '));
    await context.close();
  };
  // Five runs of 16 seconds and two of 12 + 16 take at least 136 seconds, hence the limit of 300
  // seconds.
  for (const p of ['hd1440', 'hd1080', 'hd720', 'large', undefined]) await run(p, 0);
  await run('hd1080', 12000);
  await run('hd1080', 12000, ", preload: '1'");
  await browser.close();
  await s0.close();
}, 300000);
