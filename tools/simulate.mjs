// Plays random visits without a browser: the real player, on simulated networks. Names those that break a rule.
import { availableParallelism } from 'node:os';
import { fileURLToPath } from 'node:url';
import { parseArgs } from 'node:util';
import { isMainThread, parentPort, Worker, workerData } from 'node:worker_threads';
import { installPackages } from './set-up.mjs';

/** How many visits are named for each broken rule. */
const examples = 8;

/** @typedef {import('../simulation').Verdict} Verdict */

if (isMainThread) {
  const { values } = parseArgs({
    options: {
      /** Plays this visit alone, and prints it second by second. */
      seed: { type: 'string' },
      /** The seed of the first visit. */
      first: { type: 'string', default: '1' },
      visits: { type: 'string', default: '1000' },
      /** Another clone, whose player is tried. */
      player: { type: 'string' },
    },
  });
  installPackages();
  const { bundleSimulatedPlayer, bundleSimulation, loadSimulation } = await import('./simulation.mjs');
  const file = await bundleSimulation();
  const simulation = await loadSimulation(file);
  const { describeVisit, judgeVisit, makeRandomPlan, partFiles, playVisit, readPlayerScript } = simulation;
  const script = await bundleSimulatedPlayer(partFiles, values.player);
  if (values.seed === undefined) {
    const verdicts = await playAll(Number(values.first), Number(values.visits), { file, script });
    report(verdicts.sort((a, b) => a.seed - b.seed));
  } else {
    const plan = makeRandomPlan(Number(values.seed));
    console.dir(plan, { depth: null });
    const visit = await playVisit(readPlayerScript(script), plan);
    console.log(describeVisit(visit).join('\n'));
    reportRules([judgeVisit(visit, plan)]);
  }
} else {
  const { loadSimulation } = await import('./simulation.mjs');
  const { judgeVisit, makeRandomPlan, playVisit, readPlayerScript } = await loadSimulation(workerData.file);
  const script = readPlayerScript(workerData.script);
  parentPort?.on('message', async (seed) => {
    const plan = makeRandomPlan(seed);
    parentPort?.postMessage(judgeVisit(await playVisit(script, plan), plan));
  });
}

/**
 * Plays the visits on all processors. @param {number} first @param {number} visits
 * @param {{ file: string, script: string }} workerData @returns {Promise<Verdict[]>}
 */
async function playAll(first, visits, workerData) {
  let next = first;
  /** @type {Verdict[]} */
  const verdicts = [];
  const playSome = async () => {
    const worker = new Worker(fileURLToPath(import.meta.url), { workerData });
    while (next < first + visits) {
      worker.postMessage(next++);
      verdicts.push(
        await new Promise((resolve, reject) => {
          worker.once('message', resolve).once('error', reject);
        }),
      );
      worker.removeAllListeners('error');
    }
    await worker.terminate();
  };
  await Promise.all(Array.from({ length: availableParallelism() }, playSome));
  return verdicts;
}

/** @param {Verdict[]} verdicts */
function report(verdicts) {
  summarize(
    'Recorded',
    verdicts.filter(({ isLive }) => !isLive),
  );
  summarize(
    'Live',
    verdicts.filter(({ isLive }) => isLive),
  );
  summarize('All', verdicts);
  reportRules(verdicts);
}

/** @param {Verdict[]} verdicts */
function reportRules(verdicts) {
  /** @type {Map<string, string[]>} */
  const broken = new Map();
  for (const { broken: rules, seed } of verdicts) {
    for (const { faults, rule } of rules) broken.set(rule, [...(broken.get(rule) ?? []), `${seed}: ${faults[0]}`]);
  }
  for (const [rule, faults] of broken) {
    console.log(`\n${rule}. Broken by ${faults.length}:`);
    for (const fault of faults.slice(0, examples)) console.log(`  seed ${fault}`);
  }
  if (!broken.size) console.log('\nAll rules hold.');
  process.exitCode = broken.size ? 1 : 0;
}

/** @param {string} name @param {Verdict[]} verdicts */
function summarize(name, verdicts) {
  if (!verdicts.length) return;
  const mean = (/** @type {'start' | 'stopped' | 'height' | 'changes' | 'scripts'} */ key) =>
    (verdicts.reduce((sum, verdict) => sum + verdict[key], 0) / verdicts.length).toFixed(1);
  const shares = verdicts.map(({ share }) => share).sort((a, b) => a - b);
  const percent = (/** @type {number} */ part) => `${(100 * shares[Math.floor(part * shares.length)]).toFixed(0)}%`;
  console.log(
    `${name}, ${verdicts.length} visits: first picture after ${mean('start')} s, playback stops for ${mean('stopped')} s, ` +
      `${mean('changes')} changes of quality, the page's other scripts load within ${mean('scripts')} s. Mean height ${Number(mean('height')).toFixed(0)}p: ` +
      `${percent(0.5)} of the possible height in the median, ${percent(0.1)} in the worst tenth.`,
  );
}
