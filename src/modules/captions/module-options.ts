/*
 * Gives host pages named options for reading and changing the captions. `applyModuleOption` looks
 * the name up in one table, checks whether the page may use it, and passes the call to the
 * option's `set` or `read`. These work on the module's public methods and turn its tracks and
 * settings into plain objects for the page.
 */
import type { CaptionTrack } from '../../media/language-tracks';
import { writeModuleData } from '../../player/modules/captions-policy';
import type { CaptionsModule } from './captions-module';
import { nameSettings, readFontSize, readNamedSettings } from './windows/setting-names';

type Values = Readonly<Record<string, unknown>>;

interface ModuleOption {
  /** Whether only pages that the service trusts may use the option. */
  readonly isTrusted?: boolean;
  /** Returns the option's value. `value` may hold parameters, such as `includeAsr` for the track list. */
  read?(module: CaptionsModule, value: unknown): unknown;
  /**
   * The result goes back to the page. An option without `set` passes the value to `read` as
   * parameters.
   */
  set?(module: CaptionsModule, value: unknown): unknown;
}

/** Keys are the names that pages use. Pages get the list of options in this order. */
const moduleOptions: ReadonlyMap<string, ModuleOption> = /* @__PURE__ */ new Map<string, ModuleOption>([
  [
    'reload',
    {
      set(module, value) {
        if (value && module.drawsCaptions) module.reloadTrack();
      },
    },
  ],
  [
    'fontSize',
    {
      set(module, value) {
        // A size that can't be read gives undefined, which changes nothing and is also the answer.
        // The `false` below keeps a readable size from being stored.
        const fontSizeIncrement = readFontSize(value);
        if (fontSizeIncrement !== undefined) module.updateDisplaySettings({ fontSizeIncrement }, false);
        return fontSizeIncrement;
      },
    },
  ],
  [
    'track',
    {
      read(module) {
        const track = module.getShownTrack();
        return track ? trackToApiObject(track) : {};
      },
      set: chooseTrack,
    },
  ],
  [
    'tracklist',
    {
      read({ source }, value) {
        // Automatic captions are left out unless the page asks for them. Before the module has a
        // source, the list is empty.
        const includeAsr = isRecord(value) && Boolean(value.includeAsr);
        return source?.trackList.listTracks(includeAsr).map(trackToApiObject) ?? [];
      },
    },
  ],
  ['translationLanguages', { read: ({ source }) => source?.translationLanguages ?? [] }],
  [
    'displaySettings',
    {
      read: (module) => nameSettings(module.getDisplaySettings()),
      set(module, value) {
        if (isRecord(value)) applyNamedSettings(module, value);
        // Answers with the settings in force, also when the given ones were ignored.
        return nameSettings(module.getDisplaySettings());
      },
    },
  ],
  [
    'sampleSubtitles',
    {
      set(module, value) {
        if (module.drawsCaptions) module.ownTexts.setSampleCaptions(Boolean(value));
      },
    },
  ],
  ['stickyLoading', { isTrusted: true, set: (_module, value) => writeModuleData('module-enabled', Boolean(value)) }],
  ['xmlTrack', { isTrusted: true, set: showDocument }],
]);

export function listModuleOptions(isTrustedPage: boolean): string[] {
  return Array.from(moduleOptions.keys()).filter((name) => isTrustedPage || !moduleOptions.get(name)!.isTrusted);
}

export function applyModuleOption(
  module: CaptionsModule,
  isTrustedPage: boolean,
  name: string,
  value: unknown,
): unknown {
  const option = moduleOptions.get(name);
  // An unknown name and a trusted option on another page give the same answer, undefined.
  if (!option || (option.isTrusted && !isTrustedPage)) return undefined;
  // `{ languageCode: 'de' }` for `track` goes to `set`, but `{ includeAsr: true }` for `tracklist`
  // goes to `read`, as that option has no `set`. Null counts as a value, and undefined reads.
  return value !== undefined && option.set ? option.set(module, value) : option.read?.(module, value);
}

function isRecord(value: unknown): value is Values {
  return typeof value === 'object' && value !== null;
}

/** Shows the track that the page describes. An empty record switches captions off. */
function chooseTrack(module: CaptionsModule, value: unknown): unknown {
  const { source } = module;
  // The answer tells the cases apart: `{}` before there is a source, an empty string afterwards,
  // whether or not a track was found.
  if (!source) return {};
  if (!module.drawsCaptions || !isRecord(value)) return '';
  const track = source.trackList.findTrack(value);
  // The empty record is tested first, so it switches captions off whatever `findTrack` returned. A
  // track that is unknown or already shown changes nothing, which saves fetching it again.
  if (!Object.keys(value).length) module.chooseTrack(null);
  else if (track && !track.equals(module.getShownTrack())) module.chooseTrack(track);
  return '';
}

/**
 * Applies the look of captions that the page has chosen. Works only on TV clients, which have no menu of their own for
 * it.
 */
function applyNamedSettings(module: CaptionsModule, value: Values): void {
  if (!module.config.isTvClient()) return;
  // `reset` wins over other settings in the same record.
  if (value.reset) module.resetDisplaySettings();
  else module.updateDisplaySettings(readNamedSettings(value, module.getDisplaySettings()));
}

function showDocument(module: CaptionsModule, value: unknown): void {
  // Without a source, `load` would fetch the track list before it could show the text.
  if (!module.source || !module.drawsCaptions || !isRecord(value)) return;
  module.showDocument(String(value.name), String(value.xml));
}

/** Describes a track for the host page. */
export function trackToApiObject(track: CaptionTrack): Record<string, unknown> {
  // The keys are what pages read, and they may pass the object back as the `track` option, so
  // renaming one breaks them. `translationLanguage` is missing, not null, for a track without
  // translation.
  const { translationLanguage } = track;
  return {
    format: track.format,
    languageCode: track.languageCode,
    languageName: track.languageName,
    displayName: track.getCaptionDisplayName(),
    kind: track.kind,
    name: track.name,
    id: track.id,
    is_servable: track.isServable,
    is_default: track.isDefault,
    is_translateable: track.isTranslateable,
    vss_id: track.vssId,
    ...(translationLanguage && {
      translationLanguage: {
        languageCode: translationLanguage.languageCode,
        languageName: translationLanguage.languageName,
        languageOriginal: translationLanguage.languageOriginal,
        id: translationLanguage.id,
        is_default: translationLanguage.isDefault,
      },
    }),
  };
}
