import { Cea608Memory, type Cea608Run } from './cea608-memory';

/** How captions appear. */
export enum Cea608Style {
  /** Text is written out of sight, then shown at once. */
  PopOn = 1,
  PaintOn,
  RollUp,
  /** Text of the separate text service, which isn't for captions. */
  Text,
}

/** The output of a decoder. All its channels add their texts here. */
export interface Cea608Output {
  /** Time of the bytes that are being decoded, in microseconds. */
  time: number;
  runs: Cea608Run[];
}

/** One data channel: its screens, and the commands that change them. */
export class Cea608Channel {
  /** The screen that new characters are written to. It may be hidden. */
  current = new Cea608Memory();
  private style = Cea608Style.PaintOn;
  private displayed = this.current;
  private hidden = new Cea608Memory();
  private readonly text = new Cea608Memory();

  /** `service`: the bit that stands for the channel's captions. The next higher bit stands for its text service. */
  constructor(
    private readonly service: number,
    private readonly output: Cea608Output,
  ) {}

  reset(): void {
    for (const memory of [this.displayed, this.hidden, this.text]) memory.reset();
    this.enter(Cea608Style.PaintOn, this.displayed);
  }

  /** The bits of the channel's captions and of its text service. */
  get services(): number {
    return this.service * 3;
  }

  get currentService(): number {
    return this.style === Cea608Style.Text ? this.service * 2 : this.service;
  }

  get isRollingUp(): boolean {
    return this.style === Cea608Style.RollUp;
  }

  write(character: string): void {
    this.current.write(character, this.output.time);
  }

  moveTo(row: number, column: number): void {
    if (this.isRollingUp) this.current.moveWindowTo(row);
    else if (this.style !== Cea608Style.Text) this.current.row = row;
    this.current.column = column;
  }

  resumeLoading(): void {
    this.hidden.depth = 0;
    this.enter(Cea608Style.PopOn, this.hidden);
  }

  resumeDirectCaptioning(): void {
    this.displayed.depth = 0;
    this.enter(Cea608Style.PaintOn, this.displayed);
  }

  restartText(): void {
    this.text.clear();
    this.text.depth = 15;
    this.text.goHome();
    this.resumeText();
  }

  resumeText(): void {
    this.enter(Cea608Style.Text, this.text);
  }

  rollUp(depth: number): void {
    const { displayed, hidden } = this;
    const continues = this.isRollingUp || (this.style === Cea608Style.Text && displayed.depth > 0);
    if (!continues) {
      this.extract(displayed);
      for (const memory of [displayed, hidden]) {
        memory.clear();
        memory.goHome();
      }
      displayed.row = 15;
      displayed.depth = depth;
    }
    this.enter(Cea608Style.RollUp, displayed);
    if (depth < displayed.depth) this.extract(displayed);
    displayed.setDepth(depth);
  }

  eraseDisplayed(): void {
    if (this.style !== Cea608Style.Text) this.extract(this.displayed);
    this.displayed.clear();
  }

  eraseHidden(): void {
    this.hidden.clear();
  }

  carriageReturn(): void {
    const { current } = this;
    if (this.style === Cea608Style.Text && current.row < 15) {
      current.row++;
      current.column = 1;
    } else if (this.isRollingUp || this.style === Cea608Style.Text) {
      this.extract(current);
      current.scroll();
    }
  }

  /** Shows the text that was written out of sight. */
  endCaption(): void {
    this.extract(this.displayed);
    this.hidden.stampAll(this.output.time);
    [this.displayed, this.hidden] = [this.hidden, this.displayed];
    this.resumeLoading();
  }

  /** Adds the screen's text to the output. The text's end is the output's current `time`. */
  extract(memory = this.current): void {
    const { time, runs } = this.output;
    runs.push(...(this.isRollingUp ? memory.readScreen(time) : memory.takeRuns(time)));
  }

  private enter(style: Cea608Style, memory: Cea608Memory): void {
    this.style = style;
    this.current = memory;
  }
}
