import type { Track } from './captions';

const CLIP_SECONDS = 60;
const LINE_SECONDS = 3;

/** A line of captions. Times are in milliseconds. */
interface Line {
  start: number;
  duration: number;
  /** The texts of the line, one for each speaker. */
  texts: string[];
}

/** Writes the lines of a track. Each one says the second at which it appears, as the clock in the picture does. */
export function writeLines({ second, rest }: Track, addition: string): Line[] {
  return Array.from({ length: CLIP_SECONDS / LINE_SECONDS }, (_, i) => {
    const text = `${second} ${i * LINE_SECONDS}${addition}`;
    const variants = [[text], [`${text}, ${rest}`], [text], [`– ${text}`, `– ${text}!`]];
    return {
      start: i * LINE_SECONDS * 1000,
      duration: LINE_SECONDS * 1000 - 500,
      texts: variants[i % variants.length]!,
    };
  });
}

/** Where each speaker's lines stand, and in which colour. */
const speakers = [
  { place: 'ap="0" ah="5" av="5"', ju: 0, fc: '#ff0', vtt: 'line:5%,start position:5%,line-left align:start' },
  { place: 'ap="8" ah="95" av="95"', ju: 1, fc: '#0ff', vtt: 'line:95%,end position:95%,line-right align:end' },
];

/** Returns the words of a line, each with the milliseconds after which it is spoken. */
function listWords({ duration, texts }: Line): { word: string; delay: number }[] {
  const words = texts.join('\n').split(/(?= )/);
  return words.map((word, i) => ({ word, delay: Math.round((i * duration) / words.length) }));
}

export function writeFormat1(_track: Track, lines: Line[]): string {
  const texts = lines.map(
    ({ start, duration, texts }) => `<text start="${start / 1000}" dur="${duration / 1000}">${texts.join('\n')}</text>`,
  );
  return `<transcript>\n${texts.join('\n')}\n</transcript>`;
}

export function writeFormat2({ isStyled }: Track, lines: Line[]): string {
  const windows = speakers.map(({ place, ju, fc }, i) => `<window id="${i}" t="0" ${place} ju="${ju}" fc="${fc}"/>`);
  const texts = lines.flatMap(({ start, duration, texts }) =>
    texts.map((text, i) => `<text t="${start}" d="${duration}"${isStyled ? ` w="${i}"` : ''}>${text}</text>`),
  );
  return `<timedtext>\n${[...(isStyled ? windows : []), ...texts].join('\n')}\n</timedtext>`;
}

export function writeFormat3({ isStyled, kind }: Track, lines: Line[]): string {
  const head = speakers.map(
    ({ place, ju, fc }, i) => `<pen id="${i}" fc="${fc}"/><wp id="${i}" ${place}/><ws id="${i}" ju="${ju}"/>`,
  );
  const rollUp = '<wp id="roll" ap="6" ah="20" av="100" rc="2" cc="40"/><ws id="roll" mh="2" ju="0"/>';
  const body = lines.flatMap((line) => {
    const { start, duration, texts } = line;
    if (kind) {
      const words = listWords(line).map(({ word, delay }) => `<s t="${delay}">${word}</s>`);
      // The line stays on the screen while the next one is spoken.
      return [`<p t="${start}" d="${2 * LINE_SECONDS * 1000}" w="roll">${words.join('')}</p>`];
    }
    if (!isStyled) return [`<p t="${start}" d="${duration}">${texts.join('\n')}</p>`];
    return texts.map((each, i) => `<p t="${start}" d="${duration}" p="${i}" wp="${i}" ws="${i}">${each}</p>`);
  });
  if (kind) body.unshift('<w id="roll" t="0" wp="roll" ws="roll"/>');
  return `<timedtext format="3"><head>${head.join('')}${rollUp}</head><body>\n${body.join('\n')}\n</body></timedtext>`;
}

export function writeWebVtt({ isStyled, kind }: Track, lines: Line[]): string {
  const cues = lines.flatMap((line) => {
    const { start, duration, texts } = line;
    const timing = `${toStamp(start)} --> ${toStamp(start + duration)}`;
    if (isStyled) return texts.map((text, i) => `${timing} ${speakers[i]!.vtt}\n<i>${text}</i>`);
    if (!kind) return [`${timing}\n${texts.join('\n')}`];
    const words = listWords(line).map(({ word, delay }) => (delay ? `<${toStamp(start + delay)}>${word}` : word));
    return [`${timing}\n${words.join('')}`];
  });
  return ['WEBVTT', ...cues].join('\n\n');
}

function toStamp(time: number): string {
  return new Date(time).toISOString().slice(11, -1);
}

/** Captions for one segment of a live stream. Their times count from the segment's start. */
export function writeLiveText(firstSecond: number, seconds: number): string {
  const cues = Array.from({ length: seconds / 2 }, (_, i) => {
    return `${toStamp(2000 * i)} --> ${toStamp(2000 * i + 1900)}\nSecond ${firstSecond + 2 * i}`;
  });
  return ['WEBVTT', ...cues].join('\n\n');
}
