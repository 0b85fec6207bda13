import type { DisposableLike } from '../../base/events/disposable';
import { logError } from '../../base/logging/error-log';
import { adoptPageGlobal } from '../../base/page/page-globals';
import { runStartStep } from '../../media/early-picture';
import { PlayerLaunchConfig } from '../../videodata/launch-config';
import { Application } from './application';

interface PlayerPlace {
  /** Id of the container. Null if the page gave the element itself. */
  readonly id: string | null;
  readonly element: HTMLElement | null;
  readonly application: DisposableLike;
}

/** All players of the page, with their containers. */
const getPlaces = () => adoptPageGlobal<Set<PlayerPlace>>('zv.player.applications_', () => new Set());

/** Creates a player in the container. If the container has a player already, disposes that one. */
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
    // Throws the error as text, because pages that call this function show the text to their developers.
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
