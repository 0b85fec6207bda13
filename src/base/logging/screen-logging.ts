/*
 * Turns what the viewer sees and clicks into log entries that carry the screen's csn. Elements
 * pass through serializeVisualElement first, which picks the fields for the entry. Shown and
 * clicked elements go to logGenericEvent, while attached ones go through sendInteractionLog, which
 * adds the times before the payload is queued.
 */
import { getMsSinceLastActivity } from '../dom/user-activity';
import { nowMs } from '../page/page-clock';
import { setGuardedTimeout } from '../timing/timers';
import { makeClientNonce } from '../values/nonces';
import { enqueueLogPayload, logGenericEvent } from './event-log';
import { storeMainScreen } from './screen-state';
import { serializeVisualElement, type VisualElement } from './visual-elements';

let clientDocumentNonce = '';

/** Stores and logs which screen the viewer sees. Must be called whenever the page shows another screen. */
export function setCurrentScreen(csn: string, rootVeType: number): void {
  // Runs at once, not with the delayed entry below, so that code that asks for the current screen
  // right after this call gets the new one. An empty csn is stored too, but not logged.
  storeMainScreen(csn, rootVeType);
  const logAssociation = () => {
    if (!csn) return;
    // Creates an id for the page, which stays the same until the page ends.
    clientDocumentNonce ||= makeClientNonce();
    logGenericEvent('foregroundHeartbeatScreenAssociated', { clientDocumentNonce, clientScreenNonce: csn });
  };
  // The frame callback runs before the browser paints, so the timer inside it lets the painting go
  // first. Each call keeps its own csn: two quick calls log both screens.
  const afterFrame = () => setGuardedTimeout(logAssociation, 0);
  if (window.requestAnimationFrame) window.requestAnimationFrame(afterFrame);
  else afterFrame();
}

export function logAttachChild(csn: string, parent: VisualElement, child: VisualElement): void {
  logVisualElementAttach(csn, parent, [child]);
}

export function logVisualElementAttach(csn: string, parent: VisualElement, elements: readonly VisualElement[]): void {
  sendInteractionLog({
    attachChild: {
      csn,
      parentVisualElement: serializeVisualElement(parent),
      visualElements: elements.map(serializeVisualElement),
    },
  });
}

export function logVisualElementShown(csn: string, element: VisualElement): void {
  logGenericEvent('visualElementShown', { csn, ve: serializeVisualElement(element), eventType: 1 });
}

export function logVisualElementGestured(csn: string, element: VisualElement): void {
  const gestureType = 'INTERACTION_LOGGING_GESTURE_TYPE_GENERIC_CLICK';
  logGenericEvent('visualElementGestured', { csn, ve: serializeVisualElement(element), gestureType });
}

export function sendInteractionLog(payload: Record<string, unknown>): void {
  // The times are read now, when the event happens. They come after the spread, so they replace
  // fields of the same name in the payload.
  enqueueLogPayload({
    endpoint: 'log_interaction',
    payload: { ...payload, eventTimeMs: Math.round(nowMs()), lactMs: getMsSinceLastActivity() },
  });
}
