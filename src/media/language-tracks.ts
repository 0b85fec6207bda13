import { translateMessage } from '../base/page/message-table';

/** Name and id of an audio track. Host pages get this object through the player's API, and call its getters. */
export class LanguageInfo {
  constructor(
    readonly name: string,
    readonly id: string,
    readonly isDefault: boolean,
  ) {}

  getName(): string {
    return this.name;
  }

  getId(): string {
    return this.id;
  }

  getIsDefault(): boolean {
    return this.isDefault;
  }

  toString(): string {
    return this.name;
  }
}

/** An audio track with the caption tracks that belong to it. */
export class AudioTrack {
  captionTracks: CaptionTrack[] = [];
  defaultCaptionTrack: CaptionTrack | null = null;
  forcedCaptionTrack: CaptionTrack | null = null;
  /** The captions that the viewer has chosen while this audio track was playing. */
  chosenCaptionTrack: CaptionTrack | null = null;
  captionVisibility = 'UNKNOWN';

  constructor(
    readonly id: string,
    readonly languageInfo: LanguageInfo,
  ) {}

  getLanguageInfo(): LanguageInfo {
    return this.languageInfo;
  }

  toString(): string {
    return this.languageInfo.name;
  }
}

export interface TranslationLanguageArgs {
  languageCode?: string;
  languageName?: string | null;
  languageOriginal?: string | null;
  id?: string | null;
  is_default?: boolean;
}

/** A language that a caption track can be translated into. */
export class TranslationLanguage {
  readonly languageCode: string | undefined;
  readonly languageName: string | null;
  readonly languageOriginal: string | null;
  readonly id: string | null;
  readonly isDefault: boolean;

  constructor(args: TranslationLanguageArgs) {
    this.languageCode = args.languageCode;
    this.languageName = args.languageName || null;
    this.languageOriginal = args.languageOriginal || null;
    this.id = args.id || null;
    this.isDefault = args.is_default || false;
  }

  toString(): string {
    return [this.languageCode, this.languageName, this.languageOriginal, this.id, this.isDefault].map(textOf).join('_');
  }
}

const textOf = (value: unknown) => String(value ?? null);

/** A number for one of the service's own formats, or "vtt" for the format that browsers can read. */
export type CaptionFormat = number | 'vtt';

export interface CaptionTrackArgs {
  /** The numbers of the available formats, separated by commas. */
  formats?: string;
  format?: number | string;
  languageCode?: string;
  languageName?: string;
  kind?: string;
  name?: string;
  id?: string;
  is_servable?: boolean;
  is_translateable?: boolean;
  url?: string | null;
  vss_id?: string;
  is_default?: boolean;
  translationLanguage?: TranslationLanguageArgs | null;
}

export class CaptionTrack {
  readonly formats: string;
  readonly format: CaptionFormat;
  readonly languageCode: string;
  readonly languageName: string | undefined;
  /** The kind of captions. "asr" means that they were made automatically. */
  readonly kind: string;
  readonly name: string | undefined;
  readonly id: string | undefined;
  readonly isServable: boolean | undefined;
  readonly isTranslateable: boolean | undefined;
  readonly vssId: string;
  readonly isDefault: boolean | undefined;
  readonly translationLanguage: TranslationLanguage | null;

  constructor(private args: CaptionTrackArgs) {
    this.formats = args.formats || '';
    this.format = args.format === 'vtt' ? 'vtt' : chooseCaptionFormat(Number(args.format) || 1, this.formats);
    this.languageCode = args.languageCode || '';
    this.languageName = args.languageName;
    this.kind = args.kind || '';
    this.name = args.name;
    this.id = args.id;
    this.isServable = args.is_servable;
    this.isTranslateable = args.is_translateable;
    this.vssId = args.vss_id || '';
    this.isDefault = args.is_default;
    this.translationLanguage = args.translationLanguage ? new TranslationLanguage(args.translationLanguage) : null;
  }

  getUrl(): string | null {
    return this.args.url || null;
  }

  replaceUrl(url: string | null | undefined): void {
    if (url) this.args = { ...this.args, url };
  }

  withTranslationLanguage(translationLanguage: TranslationLanguageArgs): CaptionTrack {
    return new CaptionTrack({ ...this.args, translationLanguage });
  }

  /**
   * Language of the text that the viewer sees. For a translation, that is the language into which it was translated.
   */
  get effectiveLanguageCode(): string {
    return this.translationLanguage?.languageCode ?? this.languageCode;
  }

  isValid(): boolean {
    return Boolean(this.languageCode && (!this.translationLanguage || this.translationLanguage.languageCode));
  }

  equals(other: CaptionTrack | null | undefined): boolean {
    return Boolean(other) && this.toString() === String(other);
  }

  getCaptionDisplayName(): string {
    let text = this.languageName || '';
    if (this.kind === 'asr' && !text.includes('(')) text += ` (${translateMessage('ZVP_ASR_SETTINGS_LABEL')})`;
    if (this.name) text += ` - ${this.name}`;
    if (this.translationLanguage) text += ` >> ${this.translationLanguage.languageName}`;
    return text;
  }

  /** Returns a text that is also used as the track's id. */
  toString(): string {
    return `${this.languageCode}: ${this.getCaptionDisplayName()} - ${this.vssId}`;
  }
}

/** Returns `format`. But instead of 1, the simplest format, returns the highest available one. */
function chooseCaptionFormat(format: number, formats: string): number {
  if (format !== 1) return format;
  return formats.split(',').reduce((best, entry) => Math.max(best, parseInt(entry, 10) || 0), 1);
}

/** Describes the captions that a manifest has as a stream of text. */
export class CaptionStreamInfo {
  constructor(
    readonly displayName: string,
    readonly vssId: string,
    readonly languageCode: string,
    readonly kind = '',
  ) {}
}
