/*
 * Requests an XML list of caption tracks and translation languages, and converts its elements to
 * objects. The list and the files of the tracks come from the same base address and differ only in
 * the parameters added to it. The list counts as loaded only after a response has been parsed and
 * read, and only then is the caller told.
 */
import { parseValidXml } from '../../../base/dom/xml-documents';
import { addUrlParams, parseUrlQuery } from '../../../base/net/query-strings';
import { MAX_CAPTION_TRACKS } from '../../../base/values/list-limits';
import { CaptionTrack, TranslationLanguage } from '../../../media/language-tracks';
import { CaptionFileSource } from './track-source';

/** The caption tracks that the service lists at its timed-text address. */
export class TimedTextListSource extends CaptionFileSource {
  private readonly baseUrl: string;

  /** `language`: the language in which the service names the tracks. */
  constructor(
    url: string,
    private readonly videoId: string,
    language: string,
    private readonly includeAutomatic: boolean,
  ) {
    super();
    // An empty `language` falls back to the `hl` of the address. Underscores become hyphens, so
    // "pt_BR" is sent as "pt-BR".
    const hl = language || String(parseUrlQuery(url).hl ?? '');
    this.baseUrl = addUrlParams(url, { hl: hl.replace(/_/g, '-') });
  }

  fetchTrackList(onListed: () => void, forBrowser: boolean): void {
    // Spreading `false` adds nothing, so without automatic tracks the `asrs` key is missing rather
    // than 0.
    const params = {
      type: 'list',
      tlangs: 1,
      v: this.videoId,
      fmts: 1,
      vssids: 1,
      ...(this.includeAutomatic && { asrs: 1 }),
    };
    this.send(addUrlParams(this.baseUrl, params), (text) => {
      const list = parseValidXml(text);
      // If the response isn't XML, the list counts as not loaded, and the next `load` requests it again.
      if (!list) return;
      // Runs before the flag and the callback, so that the caller finds the tracks and languages
      // in place.
      this.readList(list, forBrowser);
      this.isListed = true;
      onListed();
    });
  }

  private readList(list: Document, forBrowser: boolean): void {
    for (const element of Array.from(list.getElementsByTagName('track'))) {
      this.trackList.addTrack(readTrack(element, forBrowser));
    }
    // Only the translation languages are cut to the limit here. They replace the former ones,
    // while tracks are added to the list.
    const targets = Array.from(list.getElementsByTagName('target')).slice(0, MAX_CAPTION_TRACKS);
    this.translationLanguages = targets.map(readTranslationLanguage);
  }

  override getTrackUrl(track: CaptionTrack): string {
    return addUrlParams(this.baseUrl, {
      v: this.videoId,
      type: 'track',
      lang: track.languageCode,
      name: track.name,
      kind: track.kind,
      fmt: track.format,
      tlang: track.translationLanguage?.languageCode,
    });
  }
}

function readTrack(element: Element, forBrowser: boolean): CaptionTrack {
  // Turns the `null` of a missing attribute into `undefined`, so that the field counts as not
  // given.
  const read = (name: string) => element.getAttribute(name) ?? undefined;
  return new CaptionTrack({
    formats: read('formats'),
    format: forBrowser ? 'vtt' : undefined,
    languageCode: read('lang_code'),
    languageName: read('lang_translated'),
    name: read('name'),
    kind: read('kind'),
    id: read('id'),
    is_servable: true,
    is_translateable: read('cantran') === 'true',
    vss_id: read('vss_id'),
    is_default: read('lang_default') === 'true',
  });
}

function readTranslationLanguage(element: Element): TranslationLanguage {
  const read = (name: string) => element.getAttribute(name) ?? undefined;
  return new TranslationLanguage({
    languageCode: read('lang_code'),
    languageName: read('lang_translated'),
    languageOriginal: read('lang_original'),
    id: read('id'),
    is_default: read('lang_default') === 'true',
  });
}
