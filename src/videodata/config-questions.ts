import { Disposable } from '../base/events/disposable';
import { pageWindow } from '../base/page/page-globals';
import { gamingHost, mainWebHost, privacyEnhancedHost } from '../base/page/service-settings';
import {
  isBrisaBrowser,
  isBrisaOnDravon,
  isBrowserVersionAtLeast,
  isDravonDevice,
  isEngineVersionAtLeast,
  isFirefox,
  isHandheldIos,
  isIos,
  isOpera,
  isSafari,
  isTridentOrEdge,
  isWiiU,
  isWindowsPhone,
  userAgentContains,
} from '../base/page/user-agent';
import type { PlayerArgs } from './argument-parsers';
import type { ExperimentFlags } from './experiment-flags';

export type PageType =
  'adunit' | 'detailpage' | 'editpage' | 'embedded' | 'lorvan' | 'previewpage' | 'profilepage' | 'nubrel';

/** Which controls the player shows. "0": none, "1": its own, "3": those of the browser. */
export type ControlsMode = '0' | '1' | '3';

/** Name, version and platform of the client, sent with every request and report. */
export interface ClientInfo {
  c: string;
  cver: string;
  cplayer: string;
  [key: string]: string;
}

/** Returns the host in an address, with its port if there is one. */
export function getHostWithPort(url: string): string {
  return /^[^/?#]*\/\/(?:[^/?#@]*@)?([^/?#]*)/.exec(url)?.[1] ?? '';
}

export function getDevicePixelRatio(): number {
  return Math.max(window.devicePixelRatio || 1, 1);
}

/** Browsers that can show spherical video, each from this version of its engine on. */
const sphericalBrowsers = [
  { isBrowser: isBrisaBrowser, onDravon: 51, elsewhere: 0 },
  { isBrowser: isFirefox, onDravon: 48, elsewhere: 38 },
  { isBrowser: isOpera, onDravon: 37, elsewhere: 27 },
];

/** Methods that tell on what kind of page, client and device the player runs. Subclasses hold the fields. */
export abstract class ConfigQuestions extends Disposable {
  /** A copy of the arguments that the configuration is built from. */
  readonly args: PlayerArgs;

  abstract readonly experiments: ExperimentFlags;
  abstract readonly isEmbed: boolean;
  abstract readonly baseZvUrl: string;
  abstract readonly pageType: PageType;
  abstract readonly playerStyle: string | null;
  abstract readonly isHouseBrandPlayer: boolean;
  abstract readonly clientInfo: ClientInfo;
  abstract readonly playsInline: boolean;
  abstract readonly controlsMode: ControlsMode;
  abstract readonly deviceHasDisplay: boolean;
  abstract readonly userDisplayImage: string;

  constructor(args: PlayerArgs) {
    super();
    this.args = { ...args };
  }

  isDetailPage(): boolean {
    return this.pageType === 'detailpage';
  }

  isEmbeddedPage(): boolean {
    return this.pageType === 'embedded';
  }

  isLivingRoomPage(): boolean {
    return this.pageType === 'lorvan';
  }

  isAdUnitPage(): boolean {
    return this.pageType === 'adunit' || this.playerStyle === 'qmz';
  }

  isProfilePage(): boolean {
    return this.pageType === 'profilepage';
  }

  isWatchPagePlayer(): boolean {
    return this.isDetailPage() && this.playerStyle !== 'gaming' && !this.isLiveTvWebClient();
  }

  isWebClient(): boolean {
    return /^web/i.test(this.clientInfo.c);
  }

  isLiveTvWebClient(): boolean {
    return this.clientInfo.c === 'WEB_NUBREL';
  }

  isLiveTvClient(): boolean {
    return ['WEB_NUBREL', 'TV_NUBREL_CAST', 'TVHTML5_NUBREL'].includes(this.clientInfo.c);
  }

  isTvClient(): boolean {
    const isTvInterface =
      this.clientInfo.c.startsWith('TVHTML5') && !this.experiments.isEnabled('html5_tv_interface_check_killswitch');
    const isReceiver =
      isBrisaBrowser() &&
      userAgentContains('bdkey') &&
      this.experiments.isEnabled('html5_tv_beamdock_check_killswitch');
    return isTvInterface || isReceiver || this.clientInfo.cplatform === 'TV';
  }

  isReceiverModel(): boolean {
    return ['BEAMDOCK ULTRA/VARROK', 'BEAMDOCK/VARROK'].includes(this.clientInfo.cmodel);
  }

  /** Whether the device plays video only in its own fullscreen player. */
  isFullscreenOnlyDevice(): boolean {
    return (isHandheldIos() && !this.playsInline) || isWiiU() || userAgentContains('nintendo 3ds');
  }

  /** Whether to refuse media that the element would fetch by itself, and play only through media source extensions. */
  rejectsUrlFormatSources(isAd: boolean): boolean {
    return !this.isHouseBrandPlayer && isBrisaOnDravon() && isBrowserVersionAtLeast(55) && !isAd;
  }

  isSphericalSupported(): boolean {
    if (!this.deviceHasDisplay) return false;
    if (isTridentOrEdge()) return isEngineVersionAtLeast(11) && !isWindowsPhone();
    if (isSafari() && isEngineVersionAtLeast('604.4') && this.experiments.isEnabled('safari_enable_spherical')) {
      return true;
    }
    const browser = sphericalBrowsers.find(({ isBrowser }) => isBrowser());
    if (!browser || isIos() || this.controlsMode === '3') return false;
    return isDravonDevice()
      ? this.isEmbed && isEngineVersionAtLeast(browser.onDravon)
      : isEngineVersionAtLeast(browser.elsewhere);
  }

  isSpatialAudioSupported(): boolean {
    const { experiments } = this;
    if (experiments.isEnabled('disable_html5_ambisonic_audio')) return false;
    const isSpherical =
      this.isSphericalSupported() ||
      experiments.isEnabled('html5_enable_spherical') ||
      experiments.isEnabled('html5_enable_spherical3d');
    if (!isSpherical || (this.isEmbeddedPage() && isDravonDevice())) return false;
    if (isFirefox() && (!isEngineVersionAtLeast(47) || (isEngineVersionAtLeast(51) && !isEngineVersionAtLeast(52)))) {
      return false;
    }
    // Only checks whether the property exists: reading it would make the browser create the class.
    return 'AudioContext' in pageWindow || 'webkitAudioContext' in pageWindow;
  }

  /**
   * Returns the host for links to the service. The privacy-enhanced host has only players, no other pages, so the main
   * host replaces it.
   */
  getCanonicalHost(): string {
    const host = getHostWithPort(this.baseZvUrl);
    return host === privacyEnhancedHost ? mainWebHost : host;
  }

  getSiteHost(): string {
    return this.playerStyle === 'gaming' ? gamingHost : this.getCanonicalHost();
  }

  /** Returns the address of the signed-in user's image, in the size of the user menu. */
  getUserAvatarUrl(): string {
    const url = this.userDisplayImage;
    if (!url || this.experiments.isEnabled('web_player_pixrow_url_killswitch')) return url;
    const parts = url.split('/');
    if (parts.length === 8) parts.splice(7, 0, 's20-c');
    else if (parts.length === 9) parts[7] += '-s20-c';
    return parts.join('/');
  }
}
