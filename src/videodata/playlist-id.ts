/** Where a text may also be a list of video ids, its length tells. */
export const isStoredListId = (text: string) => text.length === 16;

/** Names a list: "PL" a stored one, "UU" a user's uploads, "FL" a user's favourites, "SR" a search. */
export class PlaylistId {
  constructor(
    readonly type = '',
    readonly id = '',
  ) {}

  toString(): string {
    return this.type + this.id;
  }
}
