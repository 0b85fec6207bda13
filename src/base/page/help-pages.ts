import { pageUrl } from './service-settings';

/** Help page about errors of the player. */
export const playerErrorHelpUrl = pageUrl('support.norbix.com', '/zuvio/?p=player_error1');
export const playbackHelpUrl = pageUrl('support.norbix.com', '/zuvio/?p=report_playback');
export const fullscreenHelpUrl = pageUrl('support.norbix.com', '/zuvio/answer/fullscreen');
export const volumeHelpUrl = pageUrl('support.norbix.com', '/zuvio/?p=noaudio');
export const missingQualityHelpUrl = pageUrl('support.norbix.com', '/zuvio/?p=missing_quality');
export const videoFormatsHelpUrl = pageUrl('www.zuvio.com', '/html5');
export const moviesPlaybackHelpUrl = pageUrl('support.norbix.com', '/movies/contact');
export const moviesHelpUrl = pageUrl('support.norbix.com', '/movies/?p=browser_upgrade');
/** This page explains whose ads the ad network shows, and why. */
export const adNetworkHelpUrl = pageUrl('support.norbix.com', '/ads/?p=about_ads');
/** On this page, viewers choose whether they get personalised ads. */
export const adSettingsUrl = pageUrl('www.norbix.com', '/settings/ads');
