/*
 * Runs a ChromelessAdPlayer on a ScriptedPlayer, against a fake scripting interface placed on the
 * window. The fake constructor hands its event handlers to the tests, which thereby decide when
 * the player becomes ready or fails. Its methods only log their names, so the log shows which
 * calls got through and in what order.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AdPlaybackOptions } from './ad-playback-options';
import { ChromelessAdPlayer } from './chromeless-ad-player';
import { ScriptedPlayer } from './scripted-player';

type Events = Record<string, (event: { data?: unknown }) => void>;

const page = window as { ZV?: object };
let events: Events;
let called: string[];
let scripted: ScriptedPlayer;
let player: ChromelessAdPlayer;
let heard: string[];

beforeEach(() => {
  vi.useFakeTimers();
  called = [];
  class Player {
    constructor(_id: string, options: { events: Events }) {
      events = options.events;
    }
  }
  for (const name of ['cueVideoByPlayerVars', 'playVideo', 'getCurrentTime']) {
    Object.assign(Player.prototype, { [name]: () => called.push(name) });
  }
  // Must be set before the first load: ScriptedPlayer then creates its player at once, without
  // loading a script.
  page.ZV = { Player };
  scripted = new ScriptedPlayer('ads');
  player = new ChromelessAdPlayer(scripted, () => scripted.errorText, false);
  heard = [];
  for (const type of ['start', 'end', 'error']) player.listen(type, () => heard.push(type));
  player.startTracking();
});
afterEach(() => {
  delete page.ZV;
  vi.useRealTimers();
});

test('an ad that breaks off has failed, and leaves no timer', () => {
  player.setPlaybackOptions({ isPreloaded: true } as AdPlaybackOptions);
  player.load('a.mp4', 'video/mp4');
  player.play();
  // The player exists by now, but calls are held back until onReady.
  expect(called).toEqual([]);
  events.onReady({});
  expect(called).toEqual(['cueVideoByPlayerVars', 'playVideo']);
  events.onStateChange({ data: 1 });
  // The error text is set only while the states -1 and 0 are being reported, so it has to be
  // picked up during this call.
  events.onError({});
  expect(heard).toEqual(['start', 'error']);
  expect(player.getError()!.message).toContain('unexpected.player.error');
  player.dispose();
  expect(vi.getTimerCount()).toBe(0);
});

test('an ad that was loaded before its player was ready isn’t loaded again', () => {
  player.setPlaybackOptions({ isPreloaded: true } as AdPlaybackOptions);
  player.load('a.mp4', 'video/mp4');
  events.onReady({});
  player.play();
  expect(called).toEqual(['cueVideoByPlayerVars', 'playVideo']);
  player.dispose();
});
