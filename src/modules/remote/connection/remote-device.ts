/**
 * Turns a record with optional fields into a read-only device in which only `app` can be
 * undefined, so that other code needn't check for missing values. Lists that arrive as text become
 * sets.
 */
export const SCREEN_TYPE = 'DIVANIX_SCREEN';
export const REMOTE_CONTROL_TYPE = 'REMOTE_CONTROL';

/** A device as the pairing server describes it. */
export interface RemoteDeviceRecord {
  name: string;
  id?: string;
  app?: string;
  type?: string;
  user?: string;
  userAvatarUri?: string;
  obfuscatedOndrelId?: string;
  theme?: string;
  /** Codes, separated by commas. */
  capabilities?: string;
  experiments?: string;
  remoteControllerUrl?: string;
  localChannelEncryptionKey?: string;
}

const knownCapabilities = ['atp', 'ska', 'que', 'mus', 'sus', 'dsp'];

/** A device in a screen's session: the screen itself, or a remote control. */
export class RemoteDevice {
  readonly id: string;
  readonly name: string;
  readonly app: string | undefined;
  readonly type: string;
  readonly username: string;
  readonly avatar: string;
  readonly obfuscatedOndrelId: string;
  readonly theme: string;
  readonly capabilities: ReadonlySet<string>;
  readonly experiments: ReadonlySet<string>;
  readonly remoteControllerUrl: string;
  readonly localChannelEncryptionKey: string;

  constructor(record: RemoteDeviceRecord) {
    // An empty id falls back to the name too. Devices are compared by this id when they join or
    // leave, so it must not be empty.
    this.id = record.id || record.name;
    this.name = record.name;
    this.app = record.app;
    // A record without a type counts as a remote control, so it can't make a screen seem present.
    this.type = record.type || REMOTE_CONTROL_TYPE;
    this.username = record.user || '';
    this.avatar = record.userAvatarUri || '';
    this.obfuscatedOndrelId = record.obfuscatedOndrelId || '';
    this.theme = record.theme || 'u';
    // Codes must match exactly, without spaces: 'que,xyz,que' gives a set with just 'que'.
    // Experiments, by contrast, are kept unfiltered.
    this.capabilities = new Set(splitList(record.capabilities).filter((code) => knownCapabilities.includes(code)));
    this.experiments = new Set(splitList(record.experiments));
    this.remoteControllerUrl = record.remoteControllerUrl || '';
    this.localChannelEncryptionKey = record.localChannelEncryptionKey || '';
  }
}

function splitList(text: string | undefined): string[] {
  // Splitting an empty text would give one empty entry, which would end up among the experiments.
  return text ? text.split(',') : [];
}
