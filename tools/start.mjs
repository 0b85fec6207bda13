// Builds the player, serves it with the local service, and builds again whenever a source file changes.
import { readdirSync, statSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { giveUp, installPackages } from './set-up.mjs';

const port = Number(process.env.PORT || 8080);
if (!Number.isInteger(port) || port < 1 || port > 65534) giveUp(`PORT must be a number from 1 to 65534.`);

installPackages();
const { build, loadService, playerFolder, projectDir } = await import('./build.mjs');
const buildDir = path.join(projectDir, `build/local-${port}`);

const { HostPageServer, LocalService, sampleVideoId } = await loadService(buildDir);
const service = new LocalService({ projectDir, buildDir, playerFolder, port: port + 1 });
await listen(service, port + 1);
const host = new HostPageServer(buildDir, service, { port });
await listen(host, port);

let sources = describeSources();
await rebuild();
console.log(`${host.origin}/test?videoID=${sampleVideoId}&quality=hd1080`);
console.log(`All samples: ${service.origin}/`);
for (;;) {
  await wait(250);
  const current = describeSources();
  if (current === sources) continue;
  sources = current;
  await rebuild();
}

/** Changes with every change below src/. Node's own watcher loses files that an editor replaces. */
function describeSources() {
  const folder = path.join(projectDir, 'src');
  return readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .map((file) => `${file} ${statSync(path.join(folder, file), { throwIfNoEntry: false })?.mtimeMs}`)
    .join();
}

/** @param {{ listen(): Promise<void> }} server @param {number} port */
async function listen(server, port) {
  try {
    await server.listen();
  } catch (error) {
    const { code, message } = /** @type {NodeJS.ErrnoException} */ (error);
    giveUp(code === 'EADDRINUSE' ? `Port ${port} is in use: set PORT to another one.` : message);
  }
}

async function rebuild() {
  const start = performance.now();
  try {
    await build({ localService: service.origin, outdir: buildDir });
    console.log(`Built in ${Math.round(performance.now() - start)} ms.`);
  } catch (error) {
    console.error(error instanceof Error ? error.message : error);
  }
}
