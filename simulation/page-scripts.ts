import type { SimulatedClock } from './clock';
import type { SimulatedNetwork } from './network';

/** Compressed bytes of what a page loads after the first picture: the controls, then the modules near them. */
const SCRIPTS = [80_000, 100_000];
const CHECK_MS = 200;
const PATIENCE_MS = 30_000;

/** When the page has loaded one of its scripts, in seconds of the visit. */
export interface ScriptLoad {
  from: number;
  to: number;
  bytes: number;
}

/** Loads the page's other scripts over the same network, as soon as the player grants room for them. */
export function loadScripts(
  clock: SimulatedClock,
  network: SimulatedNetwork,
  hasRoomFor: (bytes: number) => boolean,
  onLoad: (load: ScriptLoad, isLast: boolean) => void,
  sizes = SCRIPTS,
): void {
  const [bytes, ...others] = sizes;
  if (!bytes) return;
  const start = clock.now;
  const check = () => {
    if (!hasRoomFor(bytes) && clock.now - start < PATIENCE_MS) {
      clock.wait(CHECK_MS, check);
      return;
    }
    const from = clock.now / 1000;
    const onEnd = () => {
      onLoad({ from, to: clock.now / 1000, bytes }, !others.length);
      loadScripts(clock, network, hasRoomFor, onLoad, others);
    };
    clock.wait(network.delay, () => network.carry(bytes, { onStart: () => {}, onBytes: () => {}, onEnd }));
  };
  check();
}
