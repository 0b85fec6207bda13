import { EasedProgressAnimator, makePathMixer } from '../../ui/icon-animation';
import { generateElementId, UiComponent, type UiTemplate } from '../../ui/ui-component';
import { FAR_WAVE, FLAT_FAR_WAVE, NEAR_WAVE, SLASH, SPEAKER } from '../../ui/volume-shapes';

const ANIMATION_MS = 250;
/** While the slash appears, the masks move this far to the right and down, in the icon's units. */
const MASK_PATH = 20;

const MOVER = 'zvp-svg-volume-animation-mover';
const SPEAKER_PATH = 'zvp-svg-volume-animation-speaker';
const SLASH_PATH = 'zvp-svg-volume-animation-hider';

/**
 * Draws the speaker and the slash that crosses it out. The first mask cuts a gap for the slash into the speaker. The
 * second mask uncovers the slash at the same time.
 */
function makeTemplate(): UiTemplate {
  const speakerMask = generateElementId();
  const slashMask = generateElementId();
  return {
    tag: 'svg',
    attributes: { height: '100%', width: '100%', viewBox: '0 0 36 36', version: '1.1' },
    children: [
      {
        tag: 'defs',
        children: [
          {
            tag: 'clipPath',
            attributes: { id: speakerMask },
            children: [
              { tag: 'path', attributes: { d: 'M0 2.2V36H33.8Z' } },
              { tag: 'path', attributes: { d: 'M2.2 0H36V33.8Z' } },
              // Covers the gap while the sound is on. Moves away when the slash appears.
              { tag: 'path', class: MOVER, attributes: { d: 'M4 0V8L27 31V23Z' } },
            ],
          },
          {
            tag: 'clipPath',
            attributes: { id: slashMask },
            children: [{ tag: 'path', class: MOVER, attributes: { d: 'M-14-15V-9L4 9L10 7Z' } }],
          },
        ],
      },
      {
        tag: 'path',
        classes: ['zvp-svg-fill', SPEAKER_PATH],
        attributes: { 'clip-path': `url(#${speakerMask})`, d: SPEAKER + NEAR_WAVE },
        shadow: true,
      },
      {
        tag: 'path',
        classes: ['zvp-svg-fill', SLASH_PATH],
        attributes: { 'clip-path': `url(#${slashMask})`, d: SLASH },
      },
    ],
  };
}

/** A speaker icon. Loud sound adds a wave to it, silence crosses it out. */
export class VolumeIcon extends UiComponent {
  private readonly mixFarWave = makePathMixer(FLAT_FAR_WAVE, FAR_WAVE);
  private readonly movers = Array.from(this.element.querySelectorAll(`.${MOVER}`));
  private readonly wave = this.registerDisposable(new Movement((value) => this.drawWave(value)));
  private readonly slash = this.registerDisposable(new Movement((value) => this.drawSlash(value)));

  constructor() {
    super(makeTemplate());
  }

  /** Shows the volume, which goes from 0 to 1. */
  showLevel(level: number): void {
    this.wave.moveTo(level === 0 || level > 0.5 ? 1 : 0);
    this.slash.moveTo(level === 0 ? 1 : 0);
  }

  private drawWave(value: number): void {
    const farWave = value === 0 ? '' : this.mixFarWave(value);
    this.namedElements[SPEAKER_PATH].setAttribute('d', SPEAKER + NEAR_WAVE + farWave);
  }

  private drawSlash(value: number): void {
    const distance = MASK_PATH * value;
    for (const mover of this.movers) mover.setAttribute('transform', `translate(${distance} ${distance})`);
    this.namedElements[SLASH_PATH].style.display = value === 0 ? 'none' : '';
  }
}

/** Animates a part of the drawing between 0 and 1. The first value is applied without an animation. */
class Movement extends EasedProgressAnimator {
  private value = Number.NaN;
  private target = Number.NaN;

  constructor(private readonly draw: (value: number) => void) {
    super();
  }

  moveTo(target: number): void {
    if (target === this.target) return;
    const from = this.value;
    const isFirst = Number.isNaN(this.target);
    this.target = target;
    if (isFirst) this.apply(target);
    else this.startEasedProgress((progress) => this.apply(from + (target - from) * progress), ANIMATION_MS);
  }

  private apply(value: number): void {
    this.value = value;
    this.draw(value);
  }
}
