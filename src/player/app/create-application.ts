import type { DisposableLike } from '../../base/events/disposable';
import { logError } from '../../base/logging/error-log';
import { adoptPageGlobal } from '../../base/page/page-globals';
import { runStartStep } from '../../media/early-picture';
import { PlayerLaunchConfig } from '../../videodata/launch-config';
import { Application } from './application';

interface PlayerPlace {
  /** Id of the container, where the page gave one. */
  readonly id: string | null;
  readonly element: HTMLElement | null;
  readonly application: DisposableLike;
}

/** The page's players, by where they stand. */
const getPlaces = () => adoptPageGlobal<Set<PlayerPlace>>('zv.player.applications_', () => new Set());

/** Makes a player in the container. One that stands there already gives way. */
export function createApplication(
  container: HTMLElement | string,
  config: Partial<PlayerLaunchConfig> = {},
): Application {
  try {
    const id = typeof container === 'string' ? container : null;
    const element = typeof container === 'string' ? document.getElementById(container) : container;
    clearPlace(id, element);
    if (!element) throw new Error(`No element for the player: ${id}`);
    return startApplication(id, element, new PlayerLaunchConfig(config));
  } catch (error) {
    logError(error);
    // The pages that call this show the text to their makers.
    throw (error as Error).stack;
  }
}

function clearPlace(id: string | null, element: HTMLElement | null): void {
  getPlaces().forEach((place) => {
    const isTaken = (id !== null && place.id === id) || (element !== null && place.element === element);
    if (!isTaken) return;
    getPlaces().delete(place);
    try {
      place.application.dispose();
    } catch (error) {
      logError(error);
    }
  });
}

function startApplication(id: string | null, element: HTMLElement, config: PlayerLaunchConfig): Application {
  const application = new Application(config);
  const place = { id, element, application };
  getPlaces().add(place);
  application.addDisposeCallback(() => getPlaces().delete(place));
  runStartStep(() => {
    if (application.isDisposed()) return;
    try {
      application.start(element);
    } catch (error) {
      application.dispose();
      throw error;
    }
  });
  return application;
}
