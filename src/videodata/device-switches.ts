/*
 * Settles what the player offers by combining the page's arguments with facts from `PageContext`
 * and checks of the browser. Many fields give `parseBoolArg` a default and an argument, so the
 * page can override what the device suggests, but not the conditions around that call.
 * Initializers run from top to bottom once the base constructor is done, so a field can read only
 * those above it. `controlsMode` is the hub: volume, branding and casting depend on it.
 */
import { isFullscreenEnabled } from '../base/page/fullscreen-interface';
import { pageWindow } from '../base/page/page-globals';
import { documentsPlayerStyle } from '../base/page/service-settings';
import {
  defersPlaybackStart,
  dravonVersion,
  isBrisaOnDravon,
  isBrowserVersionAtLeast,
  isEngineVersionAtLeast,
  isHandheldIos,
  isIos,
  isOpera,
  isWiiU,
  userAgentContains,
} from '../base/page/user-agent';
import { UserPrefs } from '../base/storage/user-preferences';
import { getSharedVideoElement, isMuteSupported } from '../media/mime-support';
import { parseBoolArg, parseEnumArg, parseStringArg } from './argument-parsers';
import type { ControlsMode } from './config-questions';
import { PageContext } from './page-context';

export interface ContainerSize {
  width: number;
  height: number;
}

/** Which controls, buttons and behaviours exist on this device and page. These fields never change. */
export abstract class DeviceSwitches extends PageContext {
  readonly playbackUiDisabled = parseBoolArg(false, this.args.disableplaybackui);
  /**
   * With the playback UI disabled, the check stops here and never touches the shared video
   * element.
   */
  readonly supportsPlaybackRate = !this.playbackUiDisabled && hasPlaybackRates();
  readonly isMobile = parseBoolArg(this.playerStyle === 'torvik', this.args.is_html5_mobile_device);
  /**
   * Mobile devices are blocked regardless of the cookie. Elsewhere both the experiment and the
   * cookie's time are needed.
   */
  readonly blocksBackgroundPlayback =
    this.isMobile ||
    (this.experiments.isEnabled('block_desktop_background_playback_with_mobile_cookie') && hasPassedMobileCookieTime());
  readonly supportsMute = isMuteSupported();
  /** Whether playback has to start in a later task than the one that sets the source, as in Trident and Edge. */
  readonly deferPlaybackStart = defersPlaybackStart();
  /**
   * `forceNewUi` wins over everything. A house brand player otherwise shows no info, even with
   * `showinfo` set.
   */
  readonly showInfo =
    this.forceNewUi ||
    (!this.isHouseBrandPlayer && parseBoolArg(!this.isAdUnitPage() && !this.isDetailPage(), this.args.showinfo));
  readonly playsInline = parseBoolArg(false, this.args.playsinline);

  /**
   * Has to stay above `controlsMode`: `chooseControlsMode` reads it, and while it is still
   * undefined, an old device could be given native controls.
   */
  private readonly isOldDravonMobile = this.isMobile && dravonVersion() <= 2.3;
  readonly controlsMode = this.chooseControlsMode();
  /** Whether the volume is left to the media element. If so, the player neither sets nor stores it. */
  readonly usesMediaVolume =
    this.controlsMode === '3' || this.isMobile || parseBoolArg(false, this.args.use_media_volume);
  readonly useTabletControls = this.isMobile;

  readonly color = parseEnumArg('red', this.args.color, ['red', 'white']);
  /**
   * The argument counts only with the red progress colour. With `color` set to white,
   * `modestbranding` has no effect unless the controls mode is '3'.
   */
  readonly modestBranding =
    this.controlsMode === '3' || (parseBoolArg(false, this.args.modestbranding) && this.color === 'red');
  private readonly mayShowBranding =
    !this.isOnServiceSite &&
    !this.isDetailPage() &&
    !this.hidesServiceLinks &&
    !this.isHouseBrandPlayer &&
    !this.isAdUnitPage();
  /**
   * Logo button and watermark exclude each other. On an embedded page that may show branding, mode
   * '1' without modest branding gives the button; with modest branding the watermark appears
   * instead, provided `showInfo` is off.
   */
  readonly showLogoButton = this.mayShowBranding && !this.modestBranding && this.controlsMode === '1';
  readonly showWatermark = this.isEmbeddedPage() && this.mayShowBranding && !this.showInfo && !this.showLogoButton;

  readonly showsPosterOnElement = this.isOldDravonMobile;
  readonly playsOnElementClick = this.isOldDravonMobile;
  readonly allowsMultipleMediaElements = !isHandheldIos() || isEngineVersionAtLeast(601);
  /**
   * Only a trusted embedder can switch casting off with `enablecastapi`. For others the argument
   * is ignored, and the remaining conditions decide.
   */
  readonly castEnabled =
    (!this.isTrustedEmbedder || parseBoolArg(true, this.args.enablecastapi)) &&
    this.controlsMode === '1' &&
    !this.isMobile &&
    (this.isDetailPage() || this.isEmbeddedPage() || this.isProfilePage());
  readonly airplayAvailable = Boolean(pageWindow.WebKitPlaybackTargetAvailabilityEvent);
  readonly autoplayAllowed =
    (!this.isMobile && !isWiiU() && !userAgentContains('nintendo 3ds')) ||
    parseBoolArg(false, this.args.autoplayoverride);
  /** Always false, whatever the `mutedautoplay` argument says. The code for muted autoplay exists, but is unused. */
  readonly mutedAutoplay: boolean = false;

  readonly fullscreenDisabled = !parseBoolArg(true, this.args.fs);
  /**
   * Detail and ad unit pages in the 'torvik' style skip the browser's fullscreen check, but `fs`
   * can still forbid fullscreen there.
   */
  readonly fullscreenAllowed =
    !this.fullscreenDisabled &&
    (((this.isDetailPage() || this.isAdUnitPage()) && this.playerStyle === 'torvik') || isFullscreenEnabled());
  readonly blocksPictureInPicture =
    this.experiments.isEnabled('monoview_block_pip') &&
    isBrisaOnDravon() &&
    isBrowserVersionAtLeast(58) &&
    !userAgentContains('version/');

  readonly showRelatedVideos = this.forceNewUi || (!this.isHouseBrandPlayer && parseBoolArg(true, this.args.rel));
  readonly coRel = parseBoolArg(false, this.args.co_rel);
  readonly onProfilePage = this.isProfilePage();
  /**
   * The argument of an embedder that isn't trusted is replaced by undefined, so that the default
   * applies: shown unless service links are hidden.
   */
  readonly showWatchLater =
    ((this.isEmbed && !this.isPrivateEmbed) || this.authUser !== '') &&
    parseBoolArg(!this.hidesServiceLinks, this.isTrustedEmbedder ? this.args.showwatchlater : undefined);
  readonly keyboardDisabled = parseBoolArg(false, this.args.disablekb);
  readonly canPlayLive = parseBoolArg(true, this.args.canplaylive);
  readonly suppressShare = parseBoolArg(this.isHouseBrandPlayer, this.args.ss);
  readonly videoContainerSize = parseContainerSize(parseStringArg('', this.args.video_container_override));
  readonly mute = parseBoolArg(false, this.args.mute);
  readonly useMiniplayerUi = parseBoolArg(false, this.args.use_miniplayer_ui);
  /**
   * A player told to start muted never stores the volume, whatever `store_user_volume` says, so
   * the muting doesn't become the viewer's preference.
   */
  readonly storeUserVolume = !this.mute && parseBoolArg(this.controlsMode !== '0', this.args.store_user_volume);

  readonly deviceHasDisplay = parseBoolArg(true, this.args.deviceHasDisplay);
  readonly useSpriteIcons = this.isMobile && !this.experiments.isEnabled('enable_svg_mode_on_embed_mobile');
  readonly autonav = parseBoolArg(
    !this.playbackUiDisabled && this.isDetailPage() && this.playerStyle !== 'torvik',
    this.args.autonav,
  );
  readonly transparentBackground = parseBoolArg(false, this.args.transparent_background);
  readonly disableNativeContextMenu =
    this.playerStyle === documentsPlayerStyle && parseBoolArg(false, this.args.disable_native_context_menu);
  readonly showSkipIntroButton = this.isWebClient() && this.experiments.isEnabled('enable_skip_intro_button');
  readonly useFastSizing = parseBoolArg(true, this.args.use_fast_sizing_on_watch_default);
  readonly showTitleInTheaterMode = parseBoolArg(false, this.args.show_title_in_theater_mode);

  /**
   * Returns '0' for no controls, '3' for native ones and '1' for the player's own. For example, a
   * mobile device without either argument gets '3', but an old Dravon one gets '1' unless it is a
   * fullscreen-only device.
   */
  private chooseControlsMode(): ControlsMode {
    // Comes first, so that it beats native controls too. `String` lets the number 0 and the text
    // '0' count alike.
    if (String(this.args.controls) === '0') return '0';
    const wantsNative = !this.isOldDravonMobile && parseBoolArg(this.isMobile, this.args.use_native_controls);
    return this.isFullscreenOnlyDevice() || wantsNative ? '3' : '1';
  }
}

/**
 * The property alone isn't enough: the browsers listed here are ruled out even where the element
 * has a default rate.
 */
function hasPlaybackRates(): boolean {
  return (
    Boolean(getSharedVideoElement().defaultPlaybackRate) &&
    !(isOpera() && !userAgentContains('chrome')) &&
    !isIos() &&
    !userAgentContains('android') &&
    !userAgentContains('silk')
  );
}

/**
 * Whether the time has passed until which the service's mobile pages allow background playback. They store it in a
 * cookie.
 */
function hasPassedMobileCookieTime(): boolean {
  const now = Math.floor(Date.now() / 1000);
  // Both sides are in seconds. Without a stored value the default is `now` itself, and `now > now`
  // is false, so nothing is blocked. Text that isn't a number gives NaN, which is false as well.
  return now > Number.parseInt(UserPrefs.getInstance().get('dhmu', String(now)), 10);
}

/** Reads a size such as "640x360". Returns null unless both sides are above 0. */
function parseContainerSize(text: string): ContainerSize | null {
  // "640x360x2" fails because `rest` isn't empty, and "640" because an undefined height isn't
  // above 0. `parseInt` drops what follows the digits, so "640x360px" still gives 640 by 360.
  const [width, height, ...rest] = text.split('x').map((part) => Number.parseInt(part, 10));
  return width > 0 && height > 0 && rest.length === 0 ? { width, height } : null;
}
