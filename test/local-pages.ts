import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Browser } from 'playwright';
import { inject } from 'vitest';
import { HostPageServer, LocalService, openRealService } from '../service';
import { build, playerFolder, projectDir } from '../tools/build.mjs';
import { autoplay, launchBrowser } from './launch-browser';

/** The whole system on free ports: the service, the site that embeds the player, and a browser to visit it. */
export interface LocalPages {
  service: LocalService;
  host: HostPageServer;
  browser: Browser;
  close(): Promise<void>;
}

/**
 * Starts the service, the embedding site and the browser. `mediaDir` is the folder of a clip that replaces the sample.
 */
export async function openLocalPages(mediaDir?: string): Promise<LocalPages> {
  const buildDir = mkdtempSync(path.join(tmpdir(), 'zuvio-pages-'));
  const service = new LocalService({ projectDir, buildDir, playerFolder, mediaDir });
  const host = new HostPageServer(buildDir, service);
  await Promise.all([service.listen(), host.listen()]);
  copyPlayer(buildDir, service.origin);
  return makePages(buildDir, service, host, await launchBrowser());
}

/**
 * Like `openLocalPages`, but with a production build of the player, under the host names that it uses in production.
 */
export async function openRealPages(): Promise<LocalPages> {
  const buildDir = mkdtempSync(path.join(tmpdir(), 'zuvio-pages-'));
  await build({ outdir: buildDir });
  const { service, host, browserArgs } = await openRealService({ projectDir, buildDir, playerFolder });
  const browser = await launchBrowser([autoplay, ...browserArgs]);
  return makePages(buildDir, service, host, browser);
}

function makePages(buildDir: string, service: LocalService, host: HostPageServer, browser: Browser): LocalPages {
  return {
    service,
    host,
    browser,
    async close() {
      await Promise.all([browser.close(), host.close(), service.close()]);
      rmSync(buildDir, { recursive: true });
    },
  };
}

/** Copies the built player, and writes the address of this service into its files. */
function copyPlayer(outdir: string, origin: string): void {
  const { folder, placeholder, error } = inject('builtPlayer');
  if (error) throw new Error(error);
  const files = readdirSync(folder, { recursive: true, encoding: 'utf8' });
  for (const file of files.filter((name) => /\.(js|css|html)$/.test(name))) {
    const target = path.join(outdir, file);
    mkdirSync(path.dirname(target), { recursive: true });
    writeFileSync(target, readFileSync(path.join(folder, file), 'utf8').replaceAll(placeholder, origin));
  }
}
