/*
 * Gives tests of single controls a host made of recording functions and fixed answers, around a
 * real `PlayerModuleApi` and real `LateMenus`. The menus are absent at first; a test delivers them
 * with `bringMenus` when it wants to.
 */
import { vi } from 'vitest';
import { PlayerModuleApi } from '../player/api/module-api';
import type { FakeApplication } from '../player/app/fake-application';
import type { ControlsHost } from './controls-host';
import { LateMenus } from './frame/late-menus';
import type { Menus } from './menus/menus';

/** A stand-in for `DesktopChrome` in tests of single controls. It only records calls. */
export function makeFakeHost(application: FakeApplication) {
  const bezel = {
    flashBezel: vi.fn(),
    flashPlayPauseBezel: vi.fn(),
    flashVolumeBezel: vi.fn(),
    flashSpeedBezel: vi.fn(),
    hide: vi.fn(),
  };
  const host = {
    api: new PlayerModuleApi(application),
    bezel,
    autohide: { activityFlags: 0 },
    isTouchMode: () => false,
    isBigMode: () => false,
    wakeUpControls: vi.fn(),
    closeTopmostOverlay: vi.fn(() => false),
    setExclusivePopup: vi.fn(),
    trackPopupVisibility: vi.fn(),
    positionPopup: vi.fn(),
    addToLayer: <E>(_layer: number, element: E) => element,
  };
  // The cast only satisfies the type: a member not set in this function, such as `tooltip`, is
  // undefined at run time.
  const controlsHost = host as typeof host & ControlsHost;
  const menus = new LateMenus(controlsHost);
  menus.start();
  // `LateMenus` needs the host in its constructor, so `menus` is added to the same object
  // afterwards.
  return Object.assign(controlsHost, { menus });
}

/** Simulates that the menus' script has loaded. */
export function bringMenus(application: FakeApplication, menus: Partial<Menus>): void {
  const module = { createMenus: () => menus };
  // The slot is filled before the event, so that listeners find the module there.
  Object.assign(application.slots, { menus: module });
  application.events.raiseInternalEvent('menusready');
}
