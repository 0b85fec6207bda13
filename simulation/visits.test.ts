/*
 * Plays whole visits with the bundled player in simulated time and checks the verdicts on them.
 * The player is bundled once, and its script is shared by the tests, so state that it kept between
 * visits could change later results; the last test guards against that.
 */
import { beforeAll, expect, test } from 'vitest';
import { bundleSimulatedPlayer } from '../tools/simulation.mjs';
import { liveStreams } from './fixed-visits/live-streams';
import { manifestStreams } from './fixed-visits/manifest-streams';
import { recordedVideos } from './fixed-visits/recorded-videos';
import { judgeVisit } from './judge';
import { makePlan } from './make-plan';
import { type PlayerScript, partFiles, readPlayerScript } from './player-script';
import { playVisit } from './visit';

let text: string;
let script: PlayerScript;

// The text is kept as well, so that a test can read a fresh script from it.
beforeAll(async () => {
  text = await bundleSimulatedPlayer(partFiles);
  script = readPlayerScript(text);
});

test.each([...recordedVideos, ...liveStreams, ...manifestStreams])(
  '%s',
  async (_, [start, stopped, share, changes], planChanges) => {
    // Each row lists its limits first and then what differs from the usual plan. Only the share is
    // a lower limit.
    const plan = makePlan(planChanges);
    const verdict = judgeVisit(await playVisit(script, plan), plan);
    expect(verdict.broken).toEqual([]);
    expect(verdict.start).toBeLessThanOrEqual(start);
    expect(verdict.stopped).toBeLessThanOrEqual(stopped);
    expect(verdict.share).toBeGreaterThanOrEqual(share);
    expect(verdict.changes).toBeLessThanOrEqual(changes);
  },
);

test('live by manifest, all further segments are lost: the app gets an error within 8 seconds', async () => {
  // Numbers 105 to 164.
  const lost = Array.from({ length: 60 }, (_, i) => 105 + i);
  const { errors, looks } = await playVisit(script, makePlan({ service: { kind: 'manifest', lost } }));
  // Looks within the first 5 s don't count, as the video may not have started yet.
  const stop = looks.find(({ isMoving, time }) => !isMoving && time > 5)!;
  expect(errors[0]?.code).toBe('net.retryexhausted');
  expect(errors[0]!.time - stop.time).toBeLessThan(8);
});

test('the player remembers nothing of the visits before', async () => {
  const plan = makePlan({ service: { kind: 'live' }, network: { 0: 5000, 12: 700 }, seconds: 30 });
  // The visits run one after the other. The shared script has already played the visits above,
  // unless this test runs alone; the other script is new.
  const [later, first] = [await playVisit(script, plan), await playVisit(readPlayerScript(text), plan)];
  expect(judgeVisit(later, plan)).toEqual(judgeVisit(first, plan));
});
