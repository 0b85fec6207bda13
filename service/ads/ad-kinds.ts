/*
 * Writes ad schedules for the player, and the ads, pictures and survey page that they lead to. A
 * schedule holds only tag addresses; the player requests each one, and `AdServer` finds its `name`
 * in `adKindAnswers`, or gives an ordinary ad if there is no name. The resulting XML points on to
 * `/ads/banner` for pictures or to the survey page. The id of an ad ties these steps together: it
 * marks the reports and also selects the picture.
 */
import type { Answer } from '../answers';
import type { SampleExtras } from '../catalogue';
import { escapeText } from '../pages';

/** Samples with ad schedules. Most of their ads aren't videos: they lie over the video, or ask the viewer something. */
export const adKindSamples: ({ id: string; title: string } & SampleExtras)[] = [
  {
    id: 'zvAdBreaks',
    title: 'Four ad breaks, the first with ads of two tags',
    ads: {
      slots: '0',
      // Five tags make four breaks because the first two share `start`. They carry `vpos` and no
      // `name`, so `findAd` picks the ad: `preroll` gives the tea ad, `midroll` and `postroll` the
      // two rails ads.
      getArgs: (origin) => ({
        vmap: writeSchedule(origin, [
          ['start', 'vpos=preroll'],
          ['start', 'vpos=midroll'],
          ['00:00:15', 'vpos=postroll'],
          ['00:00:35', 'vpos=midroll'],
          ['end', 'vpos=postroll'],
        ]),
      }),
    },
  },
  {
    id: 'zvAdOverlays',
    title: 'Ads over the clock: a picture, texts, a large picture and one without room',
    ads: {
      slots: '0',
      getArgs: (origin) => ({
        vmap: writeSchedule(origin, [
          ['00:00:01', 'name=overlay'],
          ['00:00:15', 'name=texts'],
          ['00:00:30', 'name=largeoverlay'],
          ['00:00:45', 'name=hugeoverlay'],
        ]),
      }),
    },
  },
  {
    id: 'zvAdSurvey',
    title: 'A question before the clock',
    ads: { slots: '0', getArgs: (origin) => ({ vmap: writeSchedule(origin, [['start', 'name=survey']]) }) },
  },
];

/**
 * Goes into a break only when the third member of its tag is true.
 */
const bumper = `<vmap:Extensions><vmap:Extension type="bumper" suppress_bumper="false"/></vmap:Extensions>`;

/**
 * Writes an ad schedule. `tag`: the query with which an ad is requested. Tags with the same time belong to the same ad
 * break.
 */
export function writeSchedule(origin: string, tags: [timeOffset: string, tag: string, isBumper?: boolean][]): string {
  // Each tag gets an `AdBreak` element of its own, in the given order; equal times aren't merged
  // here. CDATA lets a tag contain a bare `&`.
  const breaks = tags.map(
    ([
      timeOffset,
      tag,
      isBumper,
    ]) => `<vmap:AdBreak timeOffset="${timeOffset}" breakType="linear,nonlinear"><vmap:AdSource>
<vmap:AdTagURI templateType="vast3"><![CDATA[${origin}/ads/tag?${tag}]]></vmap:AdTagURI></vmap:AdSource>${isBumper ? bumper : ''}</vmap:AdBreak>`,
  );
  // The text has to begin with `<`: that is how `describeAds` recognises XML among the arguments
  // and sends it through `writeAdXml`.
  return `<vmap:VMAP xmlns:vmap="http://www.iab.net/videosuite/vmap" version="1.0">${breaks.join('')}</vmap:VMAP>`;
}

const texts: [title: string, line: string][] = [
  ['Paper Boat Tea', 'Fresh from the harbour, every morning.'],
  ['Slow Rails', 'You will be there when you are there.'],
  ['Kettle & Sons', 'Kettles since 1811.'],
];

/** Answers to `/ads/tag?name=...`, by name. */
export const adKindAnswers: Record<string, (url: URL) => string> = {
  // The overlay is a little larger than its picture.
  overlay: ({ origin }) => writeVast(writeOverlay(origin, 'banner', 'Local ads', 480, 70)),
  // One answer holds all the text ads, with the ids `text1` to `text3`.
  texts: ({ origin }) => writeVast(...texts.map((_, index) => writeTextAd(origin, index))),
  largeoverlay: ({ origin }) => writeVast(writeOverlay(origin, 'large', 'ADLUME', 300, 100)),
  // Only the declared size is huge. `answerBanner` doesn't know the id `huge` and draws its usual
  // picture of 468 by 60.
  hugeoverlay: ({ origin }) => writeVast(writeOverlay(origin, 'huge', 'Local ads', 5000, 60)),
  survey: ({ origin }) => writeVast(writeSurvey(origin)),
};

const writeVast = (...ads: string[]) => `<VAST version="3.0">${ads.join('')}</VAST>`;

const getPing = (origin: string, id: string, event: string) =>
  `<![CDATA[${origin}/ads/track?ad=${id}&event=${event}]]>`;

function writeAd(origin: string, id: string, system: string, creative: string, extensions = ''): string {
  // `[ERRORCODE]` is a placeholder that the player fills in. Its own bracket precedes the end of
  // the CDATA section, so the text reads `]]]>` and the address keeps its closing bracket.
  return `<Ad id="${id}"><InLine><AdSystem>${system}</AdSystem><AdTitle>${id}</AdTitle>
<Error>${getPing(origin, id, 'error[ERRORCODE]')}</Error><Impression>${getPing(origin, id, 'impression')}</Impression>
<Creatives><Creative>${creative}</Creative></Creatives><Extensions>${extensions}</Extensions></InLine></Ad>`;
}

function writeTracking(origin: string, id: string, ...events: string[]): string {
  const list = events.map((event) => `<Tracking event="${event}">${getPing(origin, id, event)}</Tracking>`);
  return `<TrackingEvents>${list.join('')}</TrackingEvents>`;
}

/**
 * `size` is ready-made attribute text. Text ads pass an empty one, which leaves a valid element
 * without dimensions.
 */
const writeNonLinear = (origin: string, id: string, size: string, type: string) => `<NonLinearAds><NonLinear ${size}>
<StaticResource creativeType="${type}">${origin}/ads/banner?ad=${id}</StaticResource>
<NonLinearClickThrough>${origin}/ads/advertiser?ad=tea</NonLinearClickThrough>
<NonLinearClickTracking>${getPing(origin, id, 'click')}</NonLinearClickTracking></NonLinear>
${writeTracking(origin, id, 'start', 'close')}</NonLinearAds>`;

function writeOverlay(origin: string, id: string, system: string, width: number, height: number): string {
  const size = `width="${width}" height="${height}"`;
  return writeAd(origin, id, system, writeNonLinear(origin, id, size, 'image/png'));
}

function writeTextAd(origin: string, index: number): string {
  const [title, line] = texts[index];
  const id = `text${index + 1}`;
  // The title is escaped because one of them contains `&`. The line goes in as it is, so entries
  // of `texts` must keep `&` and `<` out of it.
  const extension = `<Extension type="TextAd"><Line1>${escapeText(title)}</Line1><Line2>${line}</Line2></Extension>
<Extension type="Adlume"><VisibleUrl>advertiser.example</VisibleUrl></Extension>`;
  return writeAd(origin, id, 'ADLUME', writeNonLinear(origin, id, '', 'text'), extension);
}

function writeSurvey(origin: string): string {
  const answers = ['Every day', 'Now and then', 'Only when it rains', 'Never'];
  // The survey is a document of its own inside CDATA. The outer parser therefore leaves `&amp;`
  // alone, and the survey page's `DOMParser` turns it into `&`. `getPing` can't be used for the
  // answers, since its CDATA end would close the outer section early. The duration of 30 seconds
  // has to match `DURATION` in `answerSurveyPage`.
  const creative = `<Linear><Duration>00:00:30</Duration>
${writeTracking(origin, 'survey', 'start', 'skip', 'complete')}
<AdParameters><![CDATA[<survey><question text="How often do you drink tea?">${answers
    .map((text) => `<answer url="${origin}/ads/track?ad=survey&amp;event=answer">${text}</answer>`)
    .join('')}</question></survey>]]></AdParameters>
<MediaFiles><MediaFile delivery="progressive" type="application/javascript" apiFramework="VPAID" width="640" height="360">
${origin}/instream/html5/survey/survey.html</MediaFile></MediaFiles></Linear>`;
  const events = writeTracking(origin, 'survey', 'survey_question_displayed');
  // The `g` flag matters: without it only the opening tag would be renamed, and the XML would no
  // longer be well-formed.
  const tracking = events.replace(/TrackingEvents/g, 'CustomTracking');
  return writeAd(origin, 'survey', '402', creative, `<Extension type="survey">${tracking}</Extension>`);
}

/**
 * It has a `viewBox` but no width or height, so it scales to whatever box shows it.
 */
const boat = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 96 96"><circle cx="48" cy="48" r="48" fill="#fff"/>
<path d="M16 56h64L66 72H30zM48 20v34H22z" fill="#b3472e"/></svg>`;

/** The picture of an overlay ad, or the advertiser's logo. */
export function answerBanner({ searchParams }: URL): Answer {
  if (searchParams.get('ad') === 'mark') return { status: 200, type: 'image/svg+xml', body: boat };
  const height = searchParams.get('ad') === 'large' ? 100 : 60;
  // The width follows from the height, so there are just two sizes: 300 by 100 for `large`, and
  // 468 by 60 for other ids. The boat is drawn from the height too: at 60 its sail runs from 10 to
  // 38 and its hull from 42 to 54.
  const width = height === 100 ? 300 : 468;
  return {
    status: 200,
    type: 'image/svg+xml',
    body: `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" font-family="sans-serif">
<rect width="100%" height="100%" fill="#f3e7d0"/><path d="M20 ${height - 18}h60l-14 12h-32zM50 10v${height - 32}h-22z" fill="#b3472e"/>
<text x="100" y="50%" font-size="20" font-weight="bold" fill="#333">Paper Boat Tea</text>
<text x="100" y="50%" dy="20" font-size="13" fill="#555">Fresh from the harbour</text></svg>`,
  };
}

/** A page that shows the survey from the ad server, and reports to the player what the viewer does. */
export function answerSurveyPage(): Answer {
  // The page and the player talk through JSON messages. Each accepted message sets `session`
  // before its handler runs, so replies carry the current one; messages from windows other than
  // the parent, and unknown types, are ignored. `initAd` has to come before `startAd`, because it
  // builds the question and collects the addresses that `startAd` reports. The remaining time is
  // 30 until the start, 18 after 12 seconds, and never below 0. An answer sends its report first
  // and then ends the ad.
  return {
    status: 200,
    type: 'text/html; charset=utf-8',
    body: `<!DOCTYPE html>
<html lang="en">
<meta charset="utf-8">
<title>Survey</title>
<style>
  body { display: flex; flex-direction: column; align-items: center; justify-content: center; box-sizing: border-box;
    height: 100vh; margin: 0; padding: 8px 16px; color: #fff; font: 500 clamp(13px, 4.4vh, 20px) sans-serif; background: #1c1c1c; }
  h1 { margin: 0 0 .6em; font-size: 1.3em; text-align: center; }
  main { display: grid; grid-template-columns: 1fr 1fr; gap: 8px; width: 100%; max-width: 520px; }
  button { min-height: min(40px, 22vh); padding: 4px 12px; border: 0; border-radius: 2px; color: inherit; font: inherit; background: #444; cursor: pointer; }
  button:hover, button:focus { background: #666; }
  #skip { margin-top: 2vh; background: none; }
</style>
<h1></h1><main></main><button id="skip">Skip survey</button>
<script>
  const DURATION = 30;
  let session;
  let startedAt = 0;
  const tell = (type, members) => parent.postMessage(JSON.stringify({ ...members, type, session }), '*');
  const getRemainingTime = () => (startedAt ? Math.max(DURATION - (Date.now() - startedAt) / 1000, 0) : DURATION);
  const end = (...types) => types.forEach((type) => tell(type));

  function ask(data) {
    const question = new DOMParser().parseFromString(data, 'text/xml').querySelector('question');
    document.querySelector('h1').textContent = question.getAttribute('text');
    document.querySelector('main').replaceChildren(...[...question.querySelectorAll('answer')].map((answer) => {
      const button = document.createElement('button');
      button.textContent = answer.textContent;
      button.onclick = () => {
        tell('Ping', { url: answer.getAttribute('url') });
        end('AdVideoComplete', 'AdStopped');
      };
      return button;
    }));
    return [...question.querySelectorAll('survey_question_displayed')].map(({ textContent }) => textContent);
  }

  let displayedUrls = [];
  const handlers = {
    initAd({ creativeData }) {
      displayedUrls = ask(creativeData);
      tell('AdLoaded');
    },
    startAd() {
      startedAt = Date.now();
      end('AdStarted', 'AdImpression', 'AdVideoStart');
      for (const url of displayedUrls) tell('Ping', { url });
      setTimeout(() => end('AdVideoComplete', 'AdStopped'), 1000 * DURATION);
    },
    getAdDuration: () => tell('returnDuration', { duration: DURATION }),
    getAdRemainingTime: () => tell('returnRemainingTime', { remainingTime: getRemainingTime() }),
    pauseAd: () => tell('AdPaused'),
    resumeAd: () => tell('AdPlaying'),
  };
  addEventListener('message', ({ data, source }) => {
    if (source !== parent) return;
    const message = JSON.parse(data);
    session = message.session;
    handlers[message.type]?.(message);
  });
  document.querySelector('#skip').onclick = () => tell('AdSkipped');
</script>
</html>
`,
  };
}
