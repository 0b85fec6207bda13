/** Whether the text is the id of a list, not a list of video ids: only such an id has 16 characters. */
export const isStoredListId = (text: string) => text.length === 16;

/**
 * The id of a list. Its type is "PL" for a stored list, "UU" for a user's uploads, "FL" for a user's favourites, "SR"
 * for a search.
 */
export class PlaylistId {
  constructor(
    readonly type = '',
    readonly id = '',
  ) {}

  toString(): string {
    return this.type + this.id;
  }
}
