// Run this at each release. It stores the release's scripts for a test that mixes them with those of the next release.
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { brotliCompressSync } from 'node:zlib';
import { build, playerFolder, projectDir } from './build.mjs';
import { makeTemporaryFolder } from './folders.mjs';

const buildDir = makeTemporaryFolder('release');
await build({ outdir: buildDir });
// Stores only the core: the test just plays a video, for which neither controls nor modules are needed.
const core = readdirSync(path.join(buildDir, playerFolder)).filter((name) => /^(base|core-\w+)\.(js|css)$/.test(name));
const pageScripts = ['www-embed-player.js', 'www-embed-player-rest.js', 'early-request.js'];
const names = [...pageScripts, ...core.map((name) => `${playerFolder}/${name}`)];
const files = Object.fromEntries(names.map((name) => [name, readFileSync(path.join(buildDir, name), 'utf8')]));
writeFileSync(path.join(projectDir, 'test/fixtures/release-before.json.br'), brotliCompressSync(JSON.stringify(files)));
