/*
 * Checks how a sequence hands over from one manager to the next, with fakes whose ads run until
 * the test stops or fails them. `prepare` builds the sequence and returns an array that fills with
 * its events in order; `play` also starts it. The tests compare that array or its tail, so a
 * surplus event or a wrong order fails them too.
 */
import { afterEach, expect, test } from 'vitest';
import { AdErrorEvent, adErrors, createAdPlayError } from '../core/ad-errors';
import { adsSdkSettings } from '../core/settings';
import { AdDisplayContainer } from '../display/ad-display-container';
import { LinearCreative } from '../model/creatives';
import { VastAd } from '../model/vast-ad';
import { AdsManager } from './ads-manager';
import { AdsManagerSequence } from './manager-sequence';
import { FakeAdPlayer } from './video/fake-ad-player';

/** A manager whose ad plays until the test ends the ad. */
class FakeManager extends AdsManager {
  override readonly kind = 'video';
  isStarted = false;

  constructor(id: string) {
    const ad = Object.assign(new VastAd(), { id });
    ad.setSelectedCreative(new LinearCreative());
    super([ad]);
  }

  override start(): void {
    super.start();
    this.isStarted = true;
    this.dispatchAdEvent('contentPauseRequested');
    this.dispatchAdEvent('start');
  }

  fail(): void {
    // The error goes out before the end, so the sequence hears of the failure while this manager
    // is still its current one.
    this.dispatchEvent(new AdErrorEvent(createAdPlayError(adErrors.mediaFailed)));
    this.destroy();
  }

  protected override releaseResources(): void {
    // A started fake asks for the content back whenever it goes, so the sequence has to hold that
    // request back between two ads.
    if (this.isStarted) this.dispatchAdEvent('contentResumeRequested');
    super.releaseResources();
  }
}

let sequence: AdsManagerSequence;

afterEach(() => sequence.destroy());

function prepare(...managers: FakeManager[]): string[] {
  Object.assign(adsSdkSettings, { embeddedInPlayer: true, servicePlayerMode: true });
  const events: string[] = [];
  sequence = new AdsManagerSequence(managers);
  sequence.listen('start', (event) => {
    // Records the id with the place in the pod, so the second of three managers gives `b 2/3`.
    const { position, totalAds } = event.getAd()!.podInfo;
    events.push(`${event.getAd()!.id} ${position}/${totalAds}`);
  });
  for (const type of [
    'contentPauseRequested',
    'contentResumeRequested',
    'log',
    'adError',
    'allAdsCompleted',
  ] as const) {
    sequence.listen(type, () => events.push(type));
  }
  const display = new AdDisplayContainer(document.createElement('div'), null, new FakeAdPlayer().api, () => '');
  sequence.configure(display);
  sequence.init();
  return events;
}

function play(...managers: FakeManager[]): string[] {
  const events = prepare(...managers);
  sequence.start();
  return events;
}

test('managers play in turn, the content stopped once for all, and one that fails is passed over', () => {
  const [a, b, c] = ['a', 'b', 'c'].map((id) => new FakeManager(id));
  const events = play(a, b, c);
  a.stop();
  b.fail();
  c.stop();
  const ends = ['contentResumeRequested', 'allAdsCompleted'];
  // Each fake requests the pause when it starts, yet it appears once. The failure of `b` shows up
  // as `log`, not as `adError`.
  expect(events).toEqual(['contentPauseRequested', 'a 1/3', 'b 2/3', 'log', 'c 3/3', ...ends]);
});

test('one that can’t even be started costs only its ad', () => {
  const [a, b] = ['a', 'b'].map((id) => new FakeManager(id));
  // Throws before any event, so the pause comes from `b`, which keeps the place 2/2 it got in the
  // constructor.
  a.start = () => {
    throw new Error('No room');
  };
  expect(play(a, b)).toEqual(['log', 'contentPauseRequested', 'b 2/2']);
});

test('the failure of the last one is told', () => {
  const [a, b] = ['a', 'b'].map((id) => new FakeManager(id));
  const events = play(a, b);
  a.stop();
  b.fail();
  // The three entries left out are the pause request, `a 1/2` and `b 2/2`.
  expect(events.slice(3)).toEqual(['adError', 'contentResumeRequested', 'allAdsCompleted']);
});

test('the next one doesn’t start before its time, even if the first has failed by then', () => {
  const [a, b] = ['a', 'b'].map((id) => new FakeManager(id));
  const events = prepare(a, b);
  a.fail();
  // The failure is logged at once, but `b` waits for `sequence.start()`.
  expect(events).toEqual(['log']);
  sequence.start();
  expect(events).toEqual(['log', 'contentPauseRequested', 'b 2/2']);
});
