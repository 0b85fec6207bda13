import { hasElementClass } from '../../../base/dom/element-classes';
import { getEventKeyCode } from '../../../base/dom/normalized-event';
import { parseUrlQuery } from '../../../base/net/query-strings';
import { navigateTo, openWindow } from '../../../base/page/page-navigation';
import type { PlayerModuleApi } from '../../../player/api/module-api';
import { reportClicked } from '../element-reports';
import { runAfterAll } from '../run-after-all';
import type { EndscreenCard } from './endscreen-card';
import type { EndscreenElementData } from './endscreen-data';
import { sendEndscreenPings } from './endscreen-pings';

/** Type of the "engage" ping for clicks on these cards. */
const ENGAGE_TYPE = 17;

const ENTER = 13;

/**
 * Before a card's target replaces the page, the reports about the click are sent. This takes at most this many
 * milliseconds.
 */
const REPORT_LIMIT = 1000;

/** Opens the target of a card. */
export function handleElementClick(api: PlayerModuleApi, card: EndscreenCard, event: MouseEvent | KeyboardEvent): void {
  const { data } = card;
  if (!data.targetUrl || (event.type === 'keypress' && getEventKeyCode(event) !== ENTER)) return;
  if (isOnSubscribeButton(event.target as Element | null, card) || !card.isExpanded()) return;
  event.preventDefault();
  event.stopPropagation();
  card.collapseElement();
  if (data.openTarget === 'new' || event.ctrlKey || event.metaKey) {
    sendElementClickPings(api, data);
    api.pauseVideo();
    openWindow(data.targetUrl, undefined, data.sessionData);
  } else {
    sendElementClickPings(
      api,
      data,
      runAfterAll(() => openElementTarget(api, data), REPORT_LIMIT),
    );
  }
}

function isOnSubscribeButton(target: Element | null, { view }: EndscreenCard): boolean {
  for (let node = target; node && node !== view.element; node = node.parentElement) {
    if (hasElementClass(node, 'zvp-ce-channel-subscribe')) return true;
  }
  return false;
}

function sendElementClickPings(api: PlayerModuleApi, data: EndscreenElementData, track?: () => () => void): void {
  // Registers this report before the pings are sent. If all pings ended first, the card's target would open without
  // waiting for the report.
  const onEngageSent = track?.();
  sendEndscreenPings(api, data.clickUrls, track);
  if (data.logsClickGesture) reportClicked(data.visualElement);
  api.sendVideoStatsEngageEvent(ENGAGE_TYPE, onEngageSent);
}

function openElementTarget(api: PlayerModuleApi, { targetUrl, sessionData }: EndscreenElementData): void {
  const { v, list } = parseUrlQuery(targetUrl);
  if (api.getVideoData()?.isDni && (v || list)) {
    api.application.loading.openVideo(v && String(v), sessionData, list && String(list));
  } else {
    navigateTo(targetUrl, sessionData);
  }
}
