/** Replaces XMLHttpRequest in tests. The response arrives when the test calls `answer`. */
export class FakeRequest extends EventTarget {
  /**
   * Lists requests in the order of `send`. Nothing here empties it, so entries stay until a test
   * resets it.
   */
  static sent: FakeRequest[] = [];
  onloadend = null;
  /**
   * XMLHttpRequest's value for a finished request, kept even before `answer`.
   */
  readyState = 4;
  status = 0;
  responseText = '';
  url = '';
  body = '';

  open(_method: string, url: string): void {
    this.url = url;
  }

  setRequestHeader(): void {}

  getResponseHeader(): string {
    return 'application/json';
  }

  send(body: string): void {
    this.body = body;
    FakeRequest.sent.push(this);
  }

  abort(): void {}

  answer(status: number, responseText = ''): void {
    // Set before the event, whose listeners read them.
    Object.assign(this, { status, responseText });
    this.dispatchEvent(new Event('loadend'));
  }
}
