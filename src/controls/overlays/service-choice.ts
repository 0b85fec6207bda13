/**
 * Something that the viewer switches on or off at the service, such as a subscription. The button changes at once. If
 * the service refuses, calls `takeBack` with the last state that the service has accepted, even after several quick
 * clicks.
 */
export class ServiceChoice {
  /**
   * The number of requests without a response, and the last state that the service has accepted. Null if there are no
   * such requests.
   */
  private open: { count: number; accepted: boolean } | null = null;

  constructor(
    private readonly isOn: () => boolean,
    private readonly takeBack: (on: boolean) => void,
  ) {}

  /** Must be called before the button changes. Returns a function that must be called with the service's decision. */
  begin(on: boolean): (isAccepted: boolean) => void {
    this.open ??= { count: 0, accepted: this.isOn() };
    const { open } = this;
    open.count++;
    return (isAccepted) => {
      if (isAccepted) open.accepted = on;
      open.count--;
      if (open.count || open !== this.open) return;
      this.open = null;
      if (open.accepted !== this.isOn()) this.takeBack(open.accepted);
    };
  }

  /** Ignores pending requests, because the button now stands for something else, such as another channel. */
  forget(): void {
    this.open = null;
  }
}
