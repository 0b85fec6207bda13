import type { Answer } from '../answers';

/**
 * Stands in for the scripting interface that the ads toolkit loads. Its players play any media file by its address, and
 * fire the same events as players for host pages.
 */
export const answerScriptingInterface = (): Answer => ({
  status: 200,
  type: 'text/javascript; charset=utf-8',
  body: `
window.ZV = {
  Player: class {
    constructor(elementId, { events }) {
      const video = document.createElement('video');
      Object.assign(video, { id: elementId, playsInline: true });
      document.getElementById(elementId).replaceWith(video);
      this.video = video;
      const tell = (name, state) => events[name]({ data: state });
      video.onplaying = () => tell('onStateChange', 1);
      video.onpause = () => video.ended || tell('onStateChange', 2);
      video.onended = () => tell('onStateChange', 0);
      video.onerror = () => video.getAttribute('src') && tell('onError');
      video.onvolumechange = () => tell('onVolumeChange');
      setTimeout(() => tell('onReady'));
    }
    cueVideoByPlayerVars({ url_encoded_third_party_media: media }) {
      const url = new URLSearchParams(media).get('url');
      if (url) this.video.src = url;
      else this.video.removeAttribute('src');
      this.video.load();
    }
    preloadVideoByPlayerVars({ url_encoded_third_party_media: media }) {
      const src = new URLSearchParams(media).get('url');
      this.preloaded = Object.assign(document.createElement('video'), { preload: 'auto', src });
    }
    loadVideoByPlayerVars(vars) {
      this.cueVideoByPlayerVars(vars);
      this.playVideo();
    }
    playVideo() { this.video.play().catch(() => {}); }
    pauseVideo() { this.video.pause(); }
    seekTo(seconds) { this.video.currentTime = seconds; }
    setVolume(percent) { this.video.volume = percent / 100; }
    getVolume() { return 100 * this.video.volume; }
    isMuted() { return this.video.muted; }
    getCurrentTime() { return this.video.currentTime; }
    getDuration() { return this.video.duration; }
    getVideoLoadedFraction() { return 1; }
    getVideoData() { return null; }
    showControls() {}
    hideControls() {}
    canPlayType(type) { return this.video.canPlayType(type) !== ''; }
  },
};
window.onZuvioIframeAPIReady?.();`,
});
