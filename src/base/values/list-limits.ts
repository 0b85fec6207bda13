// How much the player takes from lists that uploaders and other servers write. What comes after the limit is left out, so
// that no list keeps the page busy for seconds.

/**
 * Segments that a DASH manifest lists. Streams that share a list count once. A window of 12 hours whose 20 streams all
 * have lists of their own needs 400,000.
 */
export const MAX_MANIFEST_SEGMENTS = 500_000;

/** Annotations on the picture. Creators place them one by one, so even a long video has at most some hundred. */
export const MAX_ANNOTATIONS = 2000;

/** Annotations that show at the same time. More than some twenty would hide the picture. */
export const MAX_SHOWN_ANNOTATIONS = 200;

/** Triggers that can show one annotation, such as the pointer over another one. Real annotations have one or two. */
export const MAX_TRIGGERS = 10;

/** Cards of a video, and also its other annotations beside the picture, such as promotions. Real videos have up to ten. */
export const MAX_CARDS = 100;

/** Characters on all cards of a video together. A card that would exceed this is left out. Real cards have some hundred. */
export const MAX_CARDS_TEXT = 20_000;

/**
 * Entries of any list in the data of a card or an end screen: the end screen's own cards, the choices of a poll,
 * addresses for reports. Real lists have up to ten.
 */
export const MAX_CARD_LIST_ENTRIES = 50;

/** Caption tracks that are listed, and languages into which these can be translated. There are some 200 languages. */
export const MAX_CAPTION_TRACKS = 1000;

/** Addresses called at once for an event of an ad. Ads with many wrappers and measurement companies have about 50. */
export const MAX_EVENT_PINGS = 200;

/** Addresses to which an ad reports an error. Each of its servers needs one. */
export const MAX_ERROR_PINGS = 20;

/** Ads in one response. Breaks have up to about ten, and as many replacements. */
export const MAX_ADS = 50;

/** Creatives of an ad, and companions in one of its lists. Ad servers offer one for each usual size, about ten. */
export const MAX_CREATIVES = 100;

/** Icons on an ad. Each stands for an advertising program, and an ad belongs to one or two. */
export const MAX_AD_ICONS = 20;

/** Breaks in a schedule. A video of a whole day with a break every five minutes has 288. */
export const MAX_AD_BREAKS = 500;

/** Frames in an ad's markup. Ads have one for their content, and a few for tracking. */
export const MAX_AD_FRAMES = 10;

/** Frames that call a companion's tracking addresses. Each of its servers has one or two. */
export const MAX_TRACKING_FRAMES = 50;

/** Pictures in an ad's markup. Most of them are invisible: they report to up to about 20 servers that the ad is shown. */
export const MAX_AD_PICTURES = 100;
