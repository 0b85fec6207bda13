import { DomListenerGroup } from '../../base/dom/dom-listener-group';
import { Disposable } from '../../base/events/disposable';
import type { MediaElement } from '../../media/element/media-element';
import type { CaptionTrack } from '../../media/language-tracks';

/** Adds the tracks to the media element, so that the browser's own controls list them. */
export class NativeTextTracks extends Disposable {
  private readonly textTracks = this.mediaElement.getElement().textTracks;

  /**
   * `onChange` gets the id of the track that the viewer has chosen in the browser's controls; undefined if none is
   * shown.
   */
  constructor(
    private readonly mediaElement: MediaElement,
    onChange?: (id: string | undefined) => void,
  ) {
    super();
    if (!onChange) return;
    this.registerDisposable(new DomListenerGroup()).listen(this.textTracks, 'change', () => {
      const showing = Array.from(this.textTracks).filter(({ mode }) => mode === 'showing');
      onChange(showing[showing.length - 1]?.id);
    });
  }

  /**
   * Lists these tracks in the browser's controls. If `getUrl` returns an empty text, the track is listed, but the
   * element has nothing to show.
   */
  offerTracks(
    tracks: readonly CaptionTrack[],
    first: CaptionTrack | null,
    getUrl: (track: CaptionTrack) => string,
  ): void {
    this.mediaElement.removeTextTracks();
    this.mediaElement.addTextTracks(
      tracks.map((track) => {
        const element = document.createElement('track');
        element.kind = 'subtitles';
        element.label = track.getCaptionDisplayName();
        element.srclang = track.effectiveLanguageCode;
        element.id = String(track);
        element.default = track.equals(first);
        const url = getUrl(track);
        if (url) element.src = url;
        return element;
      }),
    );
  }

  setNativeTrackShowing(track: CaptionTrack, showing: boolean): void {
    const textTrack = Array.from(this.textTracks).find(({ id }) => id === String(track));
    if (textTrack && (textTrack.mode === 'showing') !== showing) textTrack.mode = showing ? 'showing' : 'disabled';
  }

  removeTracks(): void {
    this.mediaElement.removeTextTracks();
  }

  protected override releaseResources(): void {
    super.releaseResources();
    this.removeTracks();
  }
}
