/*
 * Handles each change of a player's video data according to its kind. New data only clears the old
 * modules and announces the reset; other kinds need a media element and are dropped without one.
 * Once data is loaded, the formats decide whether modules are created, the player is marked as
 * paused, or an error is set. The class keeps no state of its own: it reads the players and the
 * configuration anew on every call.
 */
import { AppStates } from '../../base/values/player-numbers';
import { basicPlayableTypes, isLivePlaybackSupported } from '../../media/mime-support';
import type { VideoData } from '../../videodata/video-data';
import type { PlayerContext, VideoDataChangeReason } from '../video/player-context';
import type { ApplicationContext } from './application-context';

/**
 * Decides whether a changed video can play here, creates its modules, and reports it to the view, the modules and the
 * host.
 */
export class VideoDataReactions {
  constructor(private readonly application: ApplicationContext) {}

  handleVideoDataChange(kind: VideoDataChangeReason, player: PlayerContext, videoData: VideoData): void {
    const { config, elements, events, modules, players, visualElements } = this.application;
    const isMainPlayer = player === players.mainPlayer;
    // Only the main player's token reaches the shared configuration. A video without a token sets
    // it to '', so the previous video's token doesn't linger.
    if (isMainPlayer && !config.experiments.isEnabled('html5_app_oauth_update_killswitch')) {
      config.oauthToken = videoData.oauthToken ?? '';
    }
    if (kind === 'newdata') {
      modules.unloadModules();
      events.raiseInternalEvent('videoplayerreset', player);
    } else {
      // This return also skips the host event and the screen update below.
      if (!elements.mediaElement) return;
      // Runs before the internal event, so modules created here already exist when the event is
      // raised.
      if (kind === 'dataloaded') this.onDataLoaded();
      if (isMainPlayer) this.updateMainVideo(videoData);
      events.raiseInternalEvent('videodatachange', kind, videoData, player.playerType);
    }
    if (config.isTrustedEmbedder) {
      events.raiseApiEvent('onVideoDataChange', { type: kind, playertype: player.playerType });
    }
    visualElements.updateScreen(videoData);
  }

  private onDataLoaded(): void {
    const { config, modules, players } = this.application;
    // While another player presents, the modules are created without checking the main video's
    // formats.
    if (players.presentingPlayer !== players.mainPlayer) {
      modules.createModulesForVideo();
      return;
    }
    config.applyVideoArgs(players.getMainVideoData().playerArgs);
    // A main player that already has an error keeps it: the format check could set a different
    // one.
    if (!players.mainPlayer.states.state.isError()) this.checkFormats();
  }

  private updateMainVideo(videoData: VideoData): void {
    const { config, cueEvents, milestones, players, volume } = this.application;
    if (config.supportsMute) volume.applyMuteOverride();
    if (players.getVideoData().isLivePlayback && !config.canPlayLive) {
      players.mainPlayer.recovery.setPlayerError('html5.unsupportedlive', 'ZVP_DEVICE_FALLBACK');
    }
    // The mute and live checks above apply even without playable content; milestones and chapter
    // markers don't.
    if (!videoData.hasPlayableContent()) return;
    if (this.isViewReported(videoData)) milestones.addViewMilestones();
    if (videoData.chapterMarkers.length) cueEvents.addChapterMarkers();
  }

  private isViewReported({ conversionParams, mastheadQuartile0Url, pzvBillableUrl }: VideoData): boolean {
    // One of these five signs is enough. The ad pings are read from the players' current video
    // data, not from the argument.
    const { focEnabled, rmktEnabled } = conversionParams;
    const { adPings } = this.application.players.getVideoData();
    return Boolean(pzvBillableUrl || mastheadQuartile0Url || focEnabled || rmktEnabled || adPings);
  }

  private checkFormats(): void {
    const { modules, players, states, visibility } = this.application;
    const { mainPlayer } = players;
    const { videoData } = mainPlayer;
    const isRemote = states.isRemotePlaybackLoaded();
    // Local formats don't matter during remote playback. Otherwise, only a video that has a format
    // source but no video formats fails here.
    if (isRemote || !videoData.hasFormatSource() || videoData.hasVideoFormats()) {
      if (isRemote) states.setAppState(AppStates.Remote);
      modules.createModulesForVideo();
      if (!isRemote) modules.restartAdModule(videoData);
    } else if (visibility.isBackground()) {
      // A hidden page may get no decoders from the browser. So the video isn't reported as unplayable, but marked as
      // paused by the browser.
      mainPlayer.states.markDomPaused('app_none_avail');
    } else {
      const isUnsupportedLive = videoData.isLivePlayback && !isLivePlaybackSupported();
      mainPlayer.recovery.setPlayerError(
        isUnsupportedLive ? 'html5.unsupportedlive' : 'fmt.noneavailable',
        'ZVP_HTML5_NO_AVAILABLE_FORMATS_FALLBACK',
        this.describeMissingFormats(videoData),
      );
    }
  }

  /** Returns what the video offers and what the device could play, for the error reports. */
  private describeMissingFormats(videoData: VideoData): string {
    const { commands } = this.application;
    const [mp4, webm] = basicPlayableTypes.withDisplay;
    const { adaptiveFormats, dashManifestUrl, manifest, progressiveFormatMap } = videoData;
    // With only adaptive formats, no manifest, and a device that plays both types, the result is
    // "nosupported.1;a.1;d.0;f18.0;c18.1;f43.0;c43.1".
    const facts: [key: string, value: unknown][] = [
      ['a', adaptiveFormats],
      ['d', dashManifestUrl],
      ['f18', progressiveFormatMap.includes('itag=18')],
      ['c18', commands.canPlayMimeType(mp4)],
      ['f43', progressiveFormatMap.includes('itag=43')],
      ['c43', commands.canPlayMimeType(webm)],
    ];
    // Without a manifest these two keys are left out, which differs from a manifest that lacks the
    // streams, reported as 0.
    if (manifest) facts.push(['f133', manifest.streams['133']], ['f140', manifest.streams['140']]);
    return `nosupported.1${facts.map(([key, value]) => `;${key}.${value ? 1 : 0}`).join('')}`;
  }
}
