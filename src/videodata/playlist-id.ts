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
