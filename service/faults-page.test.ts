/*
 * Drives the fault page the way a person would, by following its links, and watches what happens
 * to media requests. Requests pass through the slow network, so the last step can also measure
 * time.
 */
import { expect, test } from 'vitest';
import { SlowNetwork } from '../tools/slow-network.mjs';
import { LocalService } from '.';

test('a developer sees the service fail, work again, and come slowly', async ({ onTestFinished }) => {
  const service = new LocalService({ projectDir: '.', buildDir: 'no-such-folder', playerFolder: 'player-1' });
  const network = new SlowNetwork(50_000, 20);
  onTestFinished(() => {
    network.close();
    return service.close();
  });
  await service.listen();
  // The service's port is read only after `listen`, because a free port isn't known earlier.
  const origin = `http://localhost:${await network.forward(0, Number(new URL(service.origin).port))}`;
  const askForMedia = () => fetch(`${origin}/videoplayback?id=zvSampleAll&itag=137&range=0-19999`);
  const pick = async (title: string) => {
    const page = await (await fetch(`${origin}/faults`)).text();
    // Matches the start of a link's text, so titles can omit endings such as "(503)", whose
    // parentheses the pattern would treat as a group.
    await fetch(origin + new RegExp(`href="([^"]*)">${title}`).exec(page)![1]);
  };

  await pick('The media servers are busy');
  expect((await askForMedia()).status).toBe(503);
  await pick('Everything works');
  const start = performance.now();
  expect((await (await askForMedia()).arrayBuffer()).byteLength).toBe(20_000);
  expect(performance.now() - start).toBeGreaterThan(350);
});
