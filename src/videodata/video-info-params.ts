import { isAbsent, type PlayerArgs, parseBoolArg, parseNumberArg } from './argument-parsers';

const MAX_LENGTH = 512;
const MAX_REFERRER_LENGTH = 128;

/**
 * Computes a parameter's value, or undefined to leave the parameter out. Page and player both compute the request, and
 * their results must be equal: only then does the player use the answer to the page's early request.
 */
type ParamForm = (value: unknown) => unknown;

const given: ParamForm = (value) => value;
const filled: ParamForm = (value) => value || undefined;
/** Leaves out an empty value, but sends the number 0 as the text "0". */
const text: ParamForm = (value) => filled(value === 0 ? '0' : value);
const number: ParamForm = (value) => Number(value) || undefined;
const isOn = (value: unknown) => parseBoolArg(false, value);
const one: ParamForm = (value) => (isOn(value) ? '1' : undefined);
/** Marks parameters that only the player can compute, because they depend on more than one argument. */
const playersChoice: ParamForm = (value) => value || undefined;
/** Leaves out the policy 2, which is the service's default. */
const policy: ParamForm = (value) => (/^[13]$/.test(String(value)) ? value : undefined);

type InfoParam = readonly [name: string, form: ParamForm, argument?: string];

/**
 * The parameters of the request for a video's information, in their order. The third entry is the name of the player
 * argument that holds the value, if it differs from the parameter's name.
 */
const infoParams: readonly InfoParam[] = [
  ['html5', () => '1'],
  ['video_id', given],
  ['cpn', given],
  ['eurl', given],
  ['ps', playersChoice],
  ['el', given],
  ['hl', given],
  ['list', given],
  ['agcid', text],
  ['aqi', text, 'ad_query_id'],
  ['sts', given],
  ['lact', given],
  ['c', given],
  ['cver', given],
  ['cplayer', () => 'MONOVIEW'],
  ['ecver', text],
  ['forced_experiments', filled],
  ['vvt', playersChoice],
  ['qrx_environment', playersChoice],
  ['access_token', text, 'oauth_token'],
  ['ut', filled, 'revocable_unlisted_token'],
  ['adformat', playersChoice],
  ['slot_pos', (value) => (parseNumberArg(-1, value) >= 0 ? Number(value) : undefined)],
  ['break_type', filled],
  ['ad_id', text],
  ['ad_sys', text],
  ['encoded_ad_playback_context', text],
  ['cc_lang_pref', text],
  ['cc_load_policy', policy],
  ['mute', (value) => isOn(value) || undefined],
  ['iv_load_policy', filled],
  ['itct', text],
  ['autoplay', one],
  ['autonav', one],
  ['noiba', one],
  ['qrx', one],
  ['zvr', playersChoice],
  ['qrx_control_mode', number],
  ['zvrcc', filled],
  ['utpsa', one],
  ['is_fling', (value) => (Number(value) === 1 ? '1' : undefined)],
  ['mute', one, 'is_inline_playback_no_ad'],
  ['vnd', number],
  ['force_ad_param_ad_type', (value) => (value ? 'video_ad' : undefined), 'force_ads_url'],
  ['force_ad_param_url', playersChoice, 'force_ads_url'],
  ['force_ad_param_break_type', (value) => (value ? '1' : undefined), 'force_ads_url'],
  ['force_ad_param_offset_value', (value) => (value ? '0' : undefined), 'force_ads_url'],
  ['width', filled],
  ['height', filled],
  ['splay', one],
  ['content_v', given],
  ['livemonitor', one],
  ['authuser', text],
  ['pageid', text],
  ['ei', text, 'eventid'],
  ['iframe', one, 'is_embed'],
  ['tst', text, 'two_stage_token'],
  ['cco', one],
  ['rco', one],
  ['live_start_walltime', playersChoice],
  ['live_manifest_duration', playersChoice],
  ['player_params', playersChoice],
  ['cyc', playersChoice],
  ['tkn', playersChoice],
  ['vis', filled],
  ['enable_safety_mode', one],
  ['kids_age_up_mode', number],
  ['upg_content_filter_mode', one],
  ['widget_referrer', (value) => String(value || '').slice(0, MAX_REFERRER_LENGTH) || undefined],
  ['embedding_app', filled],
  ['uloc', playersChoice, 'nubrel_location_info'],
  ['internalipoverride', text, 'internal_ip_override'],
  ['wpid', playersChoice],
  ['embed_config', text],
  ['co_rel', one],
  ['ancestor_origins', filled],
];

/**
 * Returns the request's parameters. `values` are the player's arguments, as the page has written them or as the player
 * has read them. A text that is too long is sent empty.
 */
export function buildInfoParams(values: PlayerArgs, onTooLong?: (name: string) => void): Record<string, string> {
  const params: Record<string, string> = {};
  for (const [name, form, argument = name] of infoParams) {
    const value = form(values[argument]);
    if (isAbsent(value)) continue;
    const isTooLong = typeof value === 'string' && value.length > MAX_LENGTH;
    if (isTooLong) onTooLong?.(name);
    params[name] = isTooLong ? '' : String(value);
  }
  return params;
}

/** Whether the arguments ask for something that only the player can put into the request. */
export function needsPlayer(args: PlayerArgs): boolean {
  return infoParams.some(([name, form, argument = name]) => form === playersChoice && args[argument]);
}
