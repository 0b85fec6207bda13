/**
 * What the viewer switches on or off at the service. It is shown at once; if the service refuses, it goes back to what
 * the service has agreed to last, also after several quick clicks.
 */
export class ServiceChoice {
  /** Of the requests that are under way. */
  private open: { count: number; accepted: boolean } | null = null;

  constructor(
    private readonly isOn: () => boolean,
    private readonly takeBack: (on: boolean) => void,
  ) {}

  /** Called before the change is shown. Answers whom to tell whether the service has agreed. */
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

  /** The choice is about something else now. */
  forget(): void {
    this.open = null;
  }
}
