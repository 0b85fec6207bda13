/*
 * Builds the creative for a video from its XML element. `parseLinear` creates one creative and
 * hands it to `linearReaders`, whose functions each write their part into it. Unknown children of
 * the element itself or of its VideoClicks make the response invalid, whereas unknown ones among
 * the media files are passed over.
 */
import { LinearCreative, type MediaFile } from '../model/creatives';
import { upgradeToHttpsIfAllowed } from '../tracking/tracking-urls';
import { type ElementReaders, getLowerCaseAttribute, readChildren, refuseElement } from './element-readers';
import { parseIcons } from './resource-parser';
import { parseTrackingEvents } from './tracking-lists';
import { parseAdParameters, parseClockTime, parseNumberText, parseTimeOffset, readText } from './vast-values';

/** Reads a video that plays in place of the content. */
export function parseLinear(element: Element): LinearCreative {
  const creative = new LinearCreative();
  creative.skipOffset = parseTimeOffset(element.getAttribute('skipoffset'));
  readChildren(element, creative, linearReaders, refuseElement);
  return creative;
}

const linearReaders: ElementReaders<LinearCreative> = {
  Icons: (element, creative) => creative.setIcons(parseIcons(element)),
  AdParameters: (element, creative) => {
    // Fields returned by `parseAdParameters` overwrite those of the same name in the creative.
    Object.assign(creative, parseAdParameters(element));
  },
  Duration: (element, creative) => {
    // `parseClockTime` gives a negative number for a text that it can't read, which becomes a
    // duration of 0 here.
    creative.duration = Math.max(parseClockTime(readText(element)), 0);
  },
  MediaFiles: (element, creative) => {
    readChildren(element, creative, {
      // Leaves out files without an address: the player would wait for them forever.
      MediaFile: (file) => readText(file) && creative.mediaFiles.push(parseMediaFile(file)),
    });
  },
  TrackingEvents: (element, { trackingEvents }) => {
    // Adds to the creative's existing object, which also receives the click addresses from
    // VideoClicks. Replacing it would lose what was read earlier.
    parseTrackingEvents(element, trackingEvents);
  },
  VideoClicks: parseVideoClicks,
  // Only occurs in wrappers, and isn't used.
  InteractiveCreativeFile: null,
};

function parseVideoClicks(element: Element, creative: LinearCreative): void {
  const customClicks = new Map<string, string[]>();
  readChildren(
    element,
    creative,
    {
      ClickThrough: (click) => {
        // If the element is repeated, the last address wins, while those of ClickTracking add up.
        creative.clickThroughUrl = readText(click);
      },
      ClickTracking: (click) => creative.trackingEvents.addTrackingUrl('click', readText(click)),
      CustomClick: (click) => {
        // Ids that differ only in case share a list, and clicks without an id are grouped under
        // the empty text.
        const place = getLowerCaseAttribute(click, 'id') ?? '';
        if (!customClicks.has(place)) customClicks.set(place, []);
        customClicks.get(place)!.push(readText(click));
      },
    },
    refuseElement,
  );
  // Replaces the whole map, so a second VideoClicks element drops the custom clicks of the first.
  creative.customClicks = customClicks;
}

function parseMediaFile(element: Element): MediaFile {
  const getNumber = (name: string) => parseNumberText(element.getAttribute(name));
  // If a file names only some of its bitrates, the others are derived from them.
  const minBitrate = getNumber('minBitrate');
  // A missing number is NaN, which is falsy, so `||` goes on to the next source. With only
  // `bitrate` 800, both limits become 800; with only `minBitrate` 300, both are 300; with none,
  // both are 0.
  const maxBitrate = getNumber('maxBitrate') || minBitrate || getNumber('bitrate') || 0;
  // Delivery and type are put in lower case for comparisons, but `apiFramework` keeps its
  // spelling.
  return {
    url: upgradeToHttpsIfAllowed(readText(element)),
    delivery: getLowerCaseAttribute(element, 'delivery') ?? '',
    mimeType: getLowerCaseAttribute(element, 'type') ?? '',
    minBitrate: Number.isNaN(minBitrate) ? maxBitrate : minBitrate,
    maxBitrate,
    width: getNumber('width') || 0,
    height: getNumber('height') || 0,
    apiFramework: element.getAttribute('apiFramework') ?? undefined,
  };
}
