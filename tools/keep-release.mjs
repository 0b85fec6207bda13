// Run at each release: keeps its scripts, which the next one will meet in browsers and on pages. A test plays both together.
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { brotliCompressSync } from 'node:zlib';
import { build, playerFolder, projectDir } from './build.mjs';

const buildDir = mkdtempSync(path.join(tmpdir(), 'zuvio-release-'));
await build({ outdir: buildDir });
// Without controls and modules it plays as well.
const core = readdirSync(path.join(buildDir, playerFolder)).filter((name) => /^(base|core-\w+)\.(js|css)$/.test(name));
const pageScripts = ['www-embed-player.js', 'www-embed-player-rest.js', 'early-request.js'];
const names = [...pageScripts, ...core.map((name) => `${playerFolder}/${name}`)];
const files = Object.fromEntries(names.map((name) => [name, readFileSync(path.join(buildDir, name), 'utf8')]));
writeFileSync(path.join(projectDir, 'test/fixtures/release-before.json.br'), brotliCompressSync(JSON.stringify(files)));
rmSync(buildDir, { recursive: true });
