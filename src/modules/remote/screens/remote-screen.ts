/** The form in which screens are stored and sent. */
export interface RemoteScreenRecord {
  name?: string;
  screenId?: string;
  divanixToken?: string;
  dialId?: string;
}

/** A TV, or another receiver with the service's TV app. */
export class RemoteScreen {
  name: string;
  /** The pairing server's id of the screen. */
  id: string;
  /** Lets a remote control join the screen's session. */
  token: string;
  /** Id of the screen's device if the screen was found in the local network. If not, it is empty. */
  uuid: string;

  constructor(record: RemoteScreenRecord & { id?: string; token?: string; uuid?: string } = {}) {
    this.name = toText(record.name);
    this.id = toText(record.id || record.screenId);
    this.token = toText(record.token || record.divanixToken);
    this.uuid = toText(record.uuid || record.dialId);
  }

  /** Whether the key is this screen's id, or that of its device in the local network. */
  matches(key: string | null | undefined): boolean {
    return !!key && (key === this.id || key === this.uuid);
  }

  toRecord(): RemoteScreenRecord {
    return { name: this.name, screenId: this.id, divanixToken: this.token, dialId: this.uuid };
  }
}

/** Returns a text or number as text. Records from outside may hold anything else, too, which counts as missing. */
function toText(value: unknown): string {
  return typeof value === 'string' || typeof value === 'number' ? String(value) : '';
}

/** Reads stored screens. If the value is damaged, there are none. */
export function readScreens(records: unknown): RemoteScreen[] {
  if (!Array.isArray(records)) return [];
  return records.filter((record) => record && typeof record === 'object').map((record) => new RemoteScreen(record));
}

/** Describes a screen for the log. Ids and tokens are cut, so that nobody can use them to join the screen. */
export function describeScreen(screen: RemoteScreen | null | undefined): string {
  if (!screen) return 'null';
  const end = (text: string) => (text ? `..${text.slice(-6)}` : '-');
  return `{name:"${screen.name}",id:${screen.id.slice(0, 6)}..,token:${end(screen.token)},uuid:${end(screen.uuid)}}`;
}

export function describeScreens(screens: readonly RemoteScreen[] | null | undefined): string {
  return Array.isArray(screens) ? `[${screens.map(describeScreen).join(',')}]` : 'null';
}
