/** Whether the text is the id of a stored list, which has 16 characters. Any other text is a list of video ids. */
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
