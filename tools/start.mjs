// Builds the player, starts the local service with it, and builds again whenever a source file changes. A number as
// argument is the speed of a slow network in kbit/s, through which all data then goes.
import { readdirSync, statSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { giveUp, installPackages } from './set-up.mjs';
import { SlowNetwork } from './slow-network.mjs';

const port = Number(process.env.PORT || 8080);
if (!Number.isInteger(port) || port < 1 || port > 65534) giveUp(`PORT must be a number from 1 to 65534.`);
const speed = process.argv[2];
if (speed && !(Number(speed) > 0)) giveUp(`"${speed}" is no speed: npm start -- 700 has a network of 700 kbit/s.`);
/** The slow network, if one was asked for. Like a mobile network, it delays each request by 40 ms. */
const network = speed ? new SlowNetwork(Number(speed) * 125, 40) : undefined;

installPackages();
const { build, loadService, playerFolder, projectDir } = await import('./build.mjs');
const buildDir = path.join(projectDir, `build/local-${port}`);

const { HostPageServer, LocalService, sampleVideoId } = await loadService(buildDir);
// With a slow network, browsers connect to that network's ports, and the servers use any free ones.
const service = new LocalService({ projectDir, buildDir, playerFolder, port: network ? 0 : port + 1 });
const serviceOrigin = await open(service, port + 1);
const hostOrigin = await open(new HostPageServer(buildDir, service, { port: network ? 0 : port }), port);

let sources = describeSources();
await rebuild();
if (network) console.log(`All of it comes through a network of ${speed} kbit/s.`);
console.log(`${hostOrigin}/test?videoID=${sampleVideoId}&quality=hd1080`);
console.log(`All samples: ${serviceOrigin}/`);
for (;;) {
  await wait(250);
  const current = describeSources();
  if (current === sources) continue;
  sources = current;
  await rebuild();
}

/**
 * Returns a text that changes with every file below src/. Node's own file watcher isn't used, because it misses files
 * that an editor replaces.
 */
function describeSources() {
  const folder = path.join(projectDir, 'src');
  return readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .map((file) => `${file} ${statSync(path.join(folder, file), { throwIfNoEntry: false })?.mtimeMs}`)
    .join();
}

/** @param {{ listen(): Promise<void>, origin: string }} server @param {number} port The port for browsers. */
async function open(server, port) {
  try {
    await server.listen();
    await network?.forward(port, Number(new URL(server.origin).port));
  } catch (error) {
    const { code, message } = /** @type {NodeJS.ErrnoException} */ (error);
    giveUp(code === 'EADDRINUSE' ? `Port ${port} is in use: set PORT to another one.` : message);
  }
  return `http://localhost:${port}`;
}

async function rebuild() {
  const start = performance.now();
  try {
    await build({ localService: serviceOrigin, outdir: buildDir, isQuick: true });
    // With new addresses, browsers request the new scripts.
    service.build.mark = Date.now().toString(36);
    console.log(`Built in ${Math.round(performance.now() - start)} ms.`);
  } catch (error) {
    console.error(error instanceof Error ? error.message : error);
  }
}
