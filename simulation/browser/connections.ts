/** The connections of a page that wait for another request. Their number depends on the host. */
export class Connections {
  private readonly idle = new Map<string, number>();

  /** Returns how many times something travels to the server before it has the request: a new connection takes one. */
  take(host: string): number {
    const idle = this.idle.get(host) ?? 0;
    if (!idle) return 2;
    this.idle.set(host, idle - 1);
    return 1;
  }

  /** Call once an answer is complete. Browsers close the connection of a cancelled request. */
  release(host: string): void {
    this.idle.set(host, (this.idle.get(host) ?? 0) + 1);
  }
}
