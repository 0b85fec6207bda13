/*
 * Checks which questions `DecoderCapabilities` puts to the platform and what it makes of the
 * answers. `honour` replaces `MediaSource.isTypeSupported` with a fake that refuses out-of-range
 * values of chosen attributes, and the tests read the recorded calls. The last group sets a page
 * global that supplies limits instead. Answers are remembered per instance, so each change of
 * platform needs a new one.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { setPageGlobal } from '../base/page/page-globals';
import { DecoderCapabilities } from './decoder-capabilities';
import { AudioInfo, MediaFormat, VideoInfo } from './media-format';

const experiments = { isEnabled: () => false };
const H264 = 'video/mp4; codecs="avc1.640028"';
const makeVideo = (width: number, height: number, id = '137', mimeType = H264, eotf = '') =>
  new MediaFormat(id, mimeType, { video: new VideoInfo(width, height, { fps: 30, eotf }), byteRate: 562500 });

/** Fakes a platform that checks the values of the given attributes. For all other attributes, it accepts any value. */
function honour(...attributes: string[]) {
  // Matches only a last attribute that has one of the values used for probing. With
  // `honour('width')`, `width=640` passes and `width=99999` is refused, so the width counts as
  // checked.
  const bad = /; (\w+)=(99999|9999|99|2000000000|catavision)$/;
  return vi.spyOn(MediaSource, 'isTypeSupported').mockImplementation((type) => {
    return !attributes.includes(bad.exec(type)?.[1] ?? '');
  });
}

afterEach(() => vi.restoreAllMocks());

describe('DecoderCapabilities', () => {
  test('asks for a format with the attributes that the platform honours', () => {
    const asked = honour('width', 'framerate', 'bitrate');
    const capabilities = new DecoderCapabilities(experiments, false);
    expect(capabilities.isFormatSupported(makeVideo(1920, 1080))).toBe(true);
    // The bitrate is 8 * 562500 bytes = 4500000. The height is missing because this platform
    // accepts even 99999 for it.
    expect(asked).toHaveBeenLastCalledWith(`${H264}; width=1920; framerate=30; bitrate=4500000`);
    asked.mockClear();
    capabilities.isFormatSupported(makeVideo(1280, 720));
    // The attributes were probed for the first format, so the second costs a single question.
    expect(asked).toHaveBeenCalledTimes(1);
  });

  test('refuses high dynamic range where the platform ignores the transfer characteristics', () => {
    // A depth above 24 gets the format past the screen check, so the refusal below comes from the
    // ignored `eotf`.
    vi.spyOn(screen, 'pixelDepth', 'get').mockReturnValue(30);
    const hdr = makeVideo(1920, 1080, '335', 'video/webm; codecs="vp9.2"', 'smpte2084');
    honour('width');
    expect(new DecoderCapabilities(experiments, false).isFormatSupported(hdr)).toBe(false);
    honour('width', 'eotf');
    expect(new DecoderCapabilities(experiments, false).isFormatSupported(hdr)).toBe(true);
  });

  test('counts audio channels', () => {
    const asked = honour('channels');
    const audio = new MediaFormat('258', 'audio/mp4; codecs="mp4a.40.2"', { audio: new AudioInfo(48000, 6) });
    new DecoderCapabilities(experiments, false).isFormatSupported(audio);
    expect(asked).toHaveBeenLastCalledWith('audio/mp4; codecs="mp4a.40.2"; channels=6');
  });
});

describe('on a streaming receiver', () => {
  // Without `canDisplayType`, the receiver can't be asked about a type, so its `getValue` limits
  // are used. The constructor reads them, so the global must be set before.
  beforeEach(() => setPageGlobal('cast.receiver.platform', { getValue: () => ({ height: 1080 }) }));
  afterEach(() => setPageGlobal('cast', undefined));

  test('limits replace questions', () => {
    const asked = honour();
    const capabilities = new DecoderCapabilities(experiments, false);
    // 1440 exceeds the limit of 1080, which settles the answer before any question. The 720 lines
    // below fit, and the type is then asked without attributes.
    expect(capabilities.isFormatSupported(makeVideo(2560, 1440))).toBe(false);
    expect(asked).not.toHaveBeenCalled();
    expect(capabilities.isFormatSupported(makeVideo(1280, 720))).toBe(true);
    expect(asked).toHaveBeenCalledExactlyOnceWith(H264);
  });
});
