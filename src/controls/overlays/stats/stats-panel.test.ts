/*
 * Runs a stats panel against a fake application and compares the text of its rows with the video
 * data that the test has assigned. Each test gets a new application and panel on a fake clock.
 * Most tests change the main player's data in place and read the rows through readRows, which
 * shows the panel again; the last one reads the text directly, to tell updates by timer from those
 * by show.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { AudioInfo, MediaFormat, VideoInfo } from '../../../media/media-format';
import { FakeApplication } from '../../../player/app/fake-application';
import { StatsPanel } from './stats-panel';

let application: FakeApplication;
let panel: StatsPanel;

beforeEach(() => {
  // Comes before the panel is made, so that the panel's timers run on the fake clock.
  vi.useFakeTimers();
  application = new FakeApplication();
  // Sets the volume, because other tests may change the stored one at the same time.
  application.volume.setVolumeState({ volume: 100, muted: false });
  panel = new StatsPanel(application);
});
afterEach(() => {
  panel.dispose();
  application.dispose();
  vi.useRealTimers();
});

/** Returns the text of each visible row, with the row's label as the key. */
function readRows(): Record<string, string> {
  // Showing the panel again brings its rows up to date, so a test can change the data and read
  // once more without advancing the clock.
  panel.show();
  const rows = Array.from(panel.element.querySelectorAll<HTMLElement>('.html5-video-info-panel-content > div'));
  // Hidden rows stay in the document. Dropping them here lets a test check that a row is absent.
  const visible = rows.filter(({ style }) => style.display !== 'none');
  return Object.fromEntries(visible.map(({ children: [label, value] }) => [label.textContent, value.textContent]));
}

const getVideoData = () => application.players.mainPlayer.videoData;

test.each([
  ['AAAAAAAAAAAAAAAA', '0000 0000 0000'],
  ['ABCDEFGHIJKLMNOP', '0088 642H GWG9'],
  ['ABCDEFGH', ''],
])('the nonce %s reads "%s"', (clientPlaybackNonce, text) => {
  Object.assign(getVideoData(), { videoId: 'a', clientPlaybackNonce });
  expect(readRows()['Video ID / sCPN']).toBe(`a / ${text}`);
});

test('formats, colours and loudness are told as far as they are known', () => {
  expect(readRows()).toMatchObject({ Codecs: '', 'Volume / Normalized': '100% / 100%', 'Dropped Frames': '-' });
  const video = new VideoInfo(1920, 1080, { isAccelerated: true, eotf: 'smpte2084' });
  Object.assign(getVideoData(), {
    videoFormat: new MediaFormat('335', 'video/webm; codecs="vp9.2"', { video }),
    audioFormat: new MediaFormat('140', 'audio/mp4; codecs="mp4a.40.2"', { audio: new AudioInfo() }),
    relativeLoudness: 6.02,
  });
  // A loudness of 6.02 dB is compensated by a factor of 10^(-6.02 / 20), about 0.5, hence the 50%.
  expect(readRows()).toMatchObject({
    Codecs: 'vp9.2 (335) [acc] / mp4a.40.2 (140)',
    Color: 'smpte2084 (PQ) / unknown',
    'Volume / Normalized': '100% / 50% (content loudness 6.0dB)',
  });
});

test.each([
  [{}, 150, 'Uncertain'],
  [{ latencyClass: 'LOW' }, 2, 'Optimized for Low Latency'],
  [{ isLowLatencyLiveStream: true }, 2, 'Optimized for Low Latency'],
  [{ manifest: { isManifestless: true } }, 2, 'Manifestless, Optimized for Smooth Streaming'],
])('a live video with %o and %i s of latency is "%s"', (fields, latency, mode) => {
  // The video isn't marked as live yet, so the row must be hidden.
  expect(readRows()).not.toHaveProperty('Live Mode');
  vi.spyOn(application.players.mainPlayer.sampler, 'getLatestStatSample').mockReturnValue(latency);
  Object.assign(getVideoData(), { isLivePlayback: true, ...fields });
  expect(readRows()).toMatchObject({ 'Live Mode': mode, 'Live Latency': `${latency}.00s` });
  Object.assign(getVideoData(), { manifest: null });
});

test('only an open panel keeps itself up to date', () => {
  const isFresh = () => readText() === 'b';
  const readText = () => panel.element.querySelector('span span')?.textContent?.split(' ')[0];
  Object.assign(getVideoData(), { videoId: 'a' });
  panel.show();
  // Changed after the panel was shown, so only a later update could bring in the b.
  Object.assign(getVideoData(), { videoId: 'b' });
  panel.element.querySelector('button')!.click();
  vi.advanceTimersByTime(6000);
  expect([panel.visible, isFresh()]).toEqual([false, false]);
  // Back to a, so that show itself can't display the b and only the timer can.
  Object.assign(getVideoData(), { videoId: 'a' });
  panel.show();
  Object.assign(getVideoData(), { videoId: 'b' });
  vi.advanceTimersByTime(500);
  expect(isFresh()).toBe(true);
});
