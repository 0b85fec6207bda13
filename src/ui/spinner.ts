import type { UiTemplate } from './ui-component';

const half = (side: string): UiTemplate => ({
  tag: 'div',
  class: `zvp-spinner-${side}`,
  children: [{ tag: 'div', class: 'zvp-spinner-circle' }],
});

/** Makes the turning ring that is shown while the viewer has to wait. */
export function makeSpinnerTemplate(): UiTemplate {
  return {
    tag: 'div',
    class: 'zvp-spinner-container',
    children: [{ tag: 'div', class: 'zvp-spinner-rotator', children: [half('left'), half('right')] }],
  };
}
