/*
 * Supplies notes that lie on the picture, as an XML document, and the sample videos that use them.
 * A video's `response` names the address of the notes, the player requests it, and `answerNotes`
 * turns the list of notes into XML. Invalid notes are mixed in, and a variant of the address
 * returns a document that can't be parsed at all.
 */
import type { Answer } from './answers';
import type { SampleExtras } from './catalogue';
import type { ReceivedRequest } from './received-request';

/**
 * Also used in the links of two notes, which lead to other times in this same video.
 */
const VIDEO_ID = 'zvNotes';

interface Note {
  id: string;
  type?: string;
  style?: string;
  text?: string;
  /** Attributes for position and size, in percent of the picture. */
  place: string;
  /**
   * Start and end. Without them a note shows from 0:02 to 0:40.
   */
  times?: [string, string];
  appearance?: string;
  /**
   * A finished XML element, inserted as it is. An "&" in its address must therefore already be
   * written as "&amp;".
   */
  link?: string;
  attributes?: string;
  /** More XML elements inside the note. */
  content?: string;
  /**
   * The id of another note, from whose corner `place` is then measured.
   */
  relativeTo?: string;
}

/**
 * Turns a note into its XML element. No value is escaped on the way, so `text` and the attributes
 * must already be valid XML; the note "popup" escapes its own markup for this reason.
 */
function describeNote(note: Note): string {
  const { id, type = 'text', style, text = '', place, appearance = '', link, attributes = '', content = '' } = note;
  // A place with `sx` and `sy` has a spot that the bubble points to, and needs another element
  // name. The notes "speech" and "anchored" take this path.
  const regionName = place.includes('sx=') ? 'anchoredRegion' : 'rectRegion';
  // Writes two regions that differ only in their time, so the note stays in one spot from the
  // first time to the second. The note "half" gets the same empty place at 0:30 and at 0:31.
  const regions = (note.times ?? ['0:02', '0:40']).map((time) => `<${regionName} ${place} t="${time}"/>`).join('');
  const origin = note.relativeTo ? ` spaceRelative="${note.relativeTo}"` : '';
  return `<annotation id="${id}" type="${type}"${style ? ` style="${style}"` : ''} log_data="a-id=${id}" ${attributes}>
    <TEXT>${text}</TEXT>
    <appearance ${appearance}/>
    <segment${origin}><movingRegion>${regions}</movingRegion></segment>
    ${link ? `<action type="openUrl" trigger="click">${link}</action>` : ''}${content}
  </annotation>`;
}

/**
 * Shared by the notes "beside" and "label". Colours occur in decimal, as here, and with "0x", as
 * in "spot", so both forms get used.
 */
const black = 'fgColor="16777215" bgColor="0"';

/** Notes on the video: at least one in each style, and one for each other feature. */
const notes: Note[] = [
  {
    id: 'speech',
    style: 'speech',
    text: 'The second hand jumps here',
    place: 'x="62" y="14" w="28" h="16" sx="50" sy="45"',
    appearance: 'effects="dropshadow" cornerRadius="4"',
    link: `<url value="/watch?v=${VIDEO_ID}&amp;t=30s&amp;done=50%"/>`,
  },
  {
    id: 'anchored',
    style: 'anchored',
    text: 'Bubbles reach their spot from any side',
    place: 'x="5" y="62" w="26" h="14" sx="40" sy="55"',
    appearance: 'bgColor="16763904" borderWidth="2" borderColor="6697728"',
  },
  {
    id: 'popup',
    style: 'popup',
    text: 'A note with <b>markup</b> & a text that is far too long for its box, so that it has to become smaller'
      .replace(/&/g, '&amp;')
      .replace(/</g, '&lt;'),
    place: 'x="4" y="14" w="26" h="12"',
    appearance: 'textSize="6" effects="bevel dropshadow" bgAlpha="1" bgColor="0xbfe3ff"',
    link: '<url value="https://paper.example/boats" target="new"/>',
  },
  {
    id: 'beside',
    style: 'popup',
    text: 'Placed from the corner of the note above',
    place: 'x="0" y="14" w="26" h="11"',
    appearance: black,
    relativeTo: 'popup',
  },
  {
    id: 'title',
    style: 'title',
    text: 'Clock with notes',
    place: 'x="30" y="2" w="40" h="12"',
    appearance: 'fgColor="16777215" textSize="7"',
  },
  { id: 'plain', style: 'highlightText', text: 'Only text', place: 'x="36" y="84" w="28" h="9"' },
  {
    id: 'label',
    style: 'label',
    text: 'A label, under the pointer',
    place: 'x="67" y="40" w="24" h="22"',
    appearance: black,
    link: '<url value="/watch?v=zvMore00002"/>',
  },
  {
    id: 'spot',
    type: 'highlight',
    place: 'x="40" y="36" w="20" h="28" d="1"',
    appearance: 'bgColor="0xffcc00"',
  },
  {
    id: 'told',
    style: 'popup',
    text: 'Shows while the pointer is in the frame',
    place: 'x="36" y="66" w="28" h="10"',
    times: ['never', 'never'],
    content: '<trigger><condition state="rollOver" ref="spot"/></trigger>',
  },
  { id: 'half', type: 'marker', text: 'Half of the clock', place: '', times: ['0:30', '0:31'] },
  {
    id: 'low',
    style: 'popup',
    text: 'Behind the bar',
    place: 'x="70" y="90" w="24" h="9"',
    link: `<url value="/watch?v=${VIDEO_ID}&amp;t=5s"/>`,
  },
];

/** Invalid notes, which the player must ignore. The third has broken data, and "constructor" is in every object. */
const broken = `<annotation type="text" style="popup"/><annotation id="odd" type="hologram"/>
  <annotation id="constructor" type="text" style="popup"><constructor/><data>{</data></annotation>`;

/**
 * Only the presence of `broken` counts, not its value. The cut-off document still has status 200,
 * so the player meets the error when it parses the text, not when it loads it. In the normal
 * document the invalid notes come first: a player that gave up at one of them would show none of
 * the valid ones.
 */
export function answerNotes({ url }: ReceivedRequest): Answer {
  const all = notes.map(describeNote).join('\n');
  const body = url.searchParams.has('broken')
    ? '<annotations><annotation'
    : `<annotations>${broken}${all}</annotations>`;
  return { status: 200, type: 'text/xml; charset=utf-8', body };
}

/**
 * The player's response for a video with notes. The address has no host, and its path must fit the
 * route for "/annotations_notes" in the service.
 */
const makeResponse = (invideoUrl: string): Record<string, unknown> => ({
  annotations: [{ playerAnnotationsUrlsRenderer: { invideoUrl, loadPolicy: 'ALWAYS' } }],
});

/**
 * The first two videos load the same notes and differ in the shape of the picture, which shows
 * whether positions in percent follow it. The third asks for the document that can't be parsed.
 */
export const noteSamples: ({ id: string; title: string } & SampleExtras)[] = [
  { id: VIDEO_ID, title: 'Clock with notes on the picture', response: makeResponse('/annotations_notes') },
  {
    id: 'zvNotesNarrow',
    title: 'The same notes on a 4:3 picture',
    info: { keywords: 'zv:stretch=4:3' },
    response: makeResponse('/annotations_notes'),
  },
  { id: 'zvNotesBroken', title: 'Clock whose notes are no XML', response: makeResponse('/annotations_notes?broken=1') },
];
