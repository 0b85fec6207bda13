import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Browser } from 'playwright';
import { HostPageServer, LocalService } from '../service';
import { build, playerFolder, projectDir } from '../tools/build.mjs';
import { launchBrowser } from './launch-browser';

/** The whole system on free ports: the service, the site that embeds the player, and a browser to visit it. */
export interface LocalPages {
  service: LocalService;
  host: HostPageServer;
  browser: Browser;
  close(): Promise<void>;
}

export async function openLocalPages(): Promise<LocalPages> {
  const buildDir = mkdtempSync(path.join(tmpdir(), 'zuvio-build-'));
  const service = new LocalService({ projectDir, buildDir, playerFolder });
  const host = new HostPageServer(buildDir, service);
  await Promise.all([service.listen(), host.listen()]);
  const [browser] = await Promise.all([launchBrowser(), build({ localService: service.origin, outdir: buildDir })]);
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
