/*
 * Builds the page of one TV on the server, with a script made from the source text of two
 * functions below. `pair` and `showTv` run only in the browser, so they can use nothing but their
 * arguments, their own variables and browser globals. The loaded page first stores the TV for the
 * player, then polls the TV's status and mirrors it in a muted video.
 */
import type { Answer } from '../answers';
import { escapeText, makePage } from '../pages';
import type { Tv } from './tv';

/**
 * Each form is a URL-encoded body that the page posts: `command` goes to the player with the other
 * fields as its parameters, while `away` and `power` act on the TV itself.
 */
const buttons: [label: string, form: string][] = [
  ['Play', 'command=play'],
  ['Pause', 'command=pause'],
  ['To the start', 'command=seekTo&newTime=0'],
  ['To second 30', 'command=seekTo&newTime=30'],
  ['Previous', 'command=previous'],
  ['Next', 'command=next'],
  ['Quiet', 'command=setVolume&volume=20&muted=false'],
  ['Loud', 'command=setVolume&volume=90&muted=false'],
  ['Mute', 'command=setVolume&volume=20&muted=true'],
  ['Lose the connection for 2 seconds', 'away=2'],
  ['Switch off', 'power=off'],
  ['Switch on', 'power=on'],
];

/** A page that shows what the TV plays. A browser that opens it is paired with the TV. */
export function makeTvPage(tv: Tv): Answer {
  const rows = buttons.map(([label, form]) => `<button data-form="${form.replace(/&/g, '&amp;')}">${label}</button>`);
  return makePage(
    escapeText(tv.name),
    `<p>This browser is paired with the TV: the player's settings offer it under "Play on".</p>
<video muted playsinline style="width: 100%; max-width: 640px; aspect-ratio: 16/9; background: #000"></video>
<p id="status"></p>
<p>${rows.join('\n')}</p>
<script>
const screen = ${JSON.stringify(tv.describe())};
(${pair})(screen);
(${showTv})();
</script>`,
  );
}

/** Runs in the page. Stores the TV in the player's own list of screens. */
function pair(screen: { screenId: string }): void {
  const key = 'zv-remote-local-screens';
  // The list is JSON within JSON: `data` is a string that needs a second parse, and is stringified
  // twice when stored.
  const stored = JSON.parse(localStorage.getItem(key) ?? '{"data":"[]"}');
  // Drops an earlier entry for this TV, so that loading the page again doesn't list it twice.
  const others = JSON.parse(stored.data).filter(({ screenId }: typeof screen) => screenId !== screen.screenId);
  const [creation, oneYear] = [Date.now(), 31_536_000_000];
  const data = JSON.stringify([...others, screen]);
  localStorage.setItem(key, JSON.stringify({ data, creation, expiration: creation + oneYear }));
}

/** Runs in the page. Shows what the TV plays, and sends commands when buttons are clicked. */
function showTv(): void {
  const video = document.querySelector('video')!;
  const status = document.getElementById('status')!;
  async function update() {
    const tv = await fetch('?status').then((response) => response.json());
    const address = tv.videoId && `/videoplayback?id=${encodeURIComponent(tv.videoId)}&itag=18`;
    // Compares the attribute, because the `src` property would return an absolute address. Setting
    // it only on a change keeps each poll from reloading the video.
    if (video.getAttribute('src') !== address) video.setAttribute('src', address);
    // Smaller differences stay, since a seek at each poll would disturb playback.
    if (Math.abs(video.currentTime - tv.time) > 0.5) video.currentTime = tv.time;
    if (tv.state === 'Playing') video.play().catch(() => {});
    else video.pause();
    const sound = tv.muted ? 'muted' : `volume ${tv.volume}`;
    const facts = [tv.state, tv.title, `${Math.floor(tv.time)} s`, sound, tv.captions && `captions: ${tv.captions}`];
    if (tv.audio) facts.push(`audio: ${tv.audio}`);
    const remotes = tv.remotes.length ? `Remote controls: ${tv.remotes.join(', ')}` : 'No remote control';
    status.textContent = tv.isOn ? [...facts, remotes].filter(Boolean).join(' · ') : 'Switched off';
  }
  for (const button of document.querySelectorAll('button')) {
    button.onclick = () => fetch('', { method: 'POST', body: new URLSearchParams(button.dataset.form) }).then(update);
  }
  update();
  setInterval(() => update().catch(() => {}), 500);
}
