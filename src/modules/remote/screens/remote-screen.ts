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
  /** Id of a receiver that was found in the local network; else empty. */
  uuid: string;

  constructor(record: RemoteScreenRecord & { id?: string; token?: string; uuid?: string } = {}) {
    this.name = record.name || '';
    this.id = record.id || record.screenId || '';
    this.token = record.token || record.divanixToken || '';
    this.uuid = record.uuid || record.dialId || '';
  }

  /** Whether the key is this screen's id or that of its receiver. */
  matches(key: string | null | undefined): boolean {
    return !!key && (key === this.id || key === this.uuid);
  }

  toRecord(): RemoteScreenRecord {
    return { name: this.name, screenId: this.id, divanixToken: this.token, dialId: this.uuid };
  }
}

/** What storage holds may be damaged: whatever is no list gives no screens. */
export function readScreens(records: unknown): RemoteScreen[] {
  if (!Array.isArray(records)) return [];
  return records.filter((record) => record && typeof record === 'object').map((record) => new RemoteScreen(record));
}

/** For the log: ids and tokens are cut, so that nobody can join a screen with them. */
export function describeScreen(screen: RemoteScreen | null | undefined): string {
  if (!screen) return 'null';
  const end = (text: string) => (text ? `..${text.slice(-6)}` : '-');
  return `{name:"${screen.name}",id:${screen.id.slice(0, 6)}..,token:${end(screen.token)},uuid:${end(screen.uuid)}}`;
}

export function describeScreens(screens: readonly RemoteScreen[] | null | undefined): string {
  return Array.isArray(screens) ? `[${screens.map(describeScreen).join(',')}]` : 'null';
}
