// How much the player takes from lists that uploaders and other servers write. What comes after the limit is left out, so
// that no list keeps the page busy for seconds.

/**
 * Segments that a DASH manifest lists. Streams that share a list count once. A window of 12 hours whose 20 streams all
 * have lists of their own needs 400,000.
 */
export const MANIFEST_SEGMENTS = 500_000;

/** Annotations on the picture. Creators place them one by one, so even a long video has at most some hundred. */
export const ANNOTATIONS = 2000;

/** Annotations that show at the same time. More than some twenty would hide the picture. */
export const SHOWN_ANNOTATIONS = 200;

/** Triggers that can show one annotation, such as the pointer over another one. Real annotations have one or two. */
export const TRIGGERS = 10;

/** Cards of a video, and also its other annotations beside the picture, such as promotions. Real videos have up to ten. */
export const CARDS = 100;

/**
 * Entries of any list in the data of a card or an end screen: the end screen's own cards, the choices of a poll,
 * addresses for reports. Real lists have up to ten.
 */
export const CARD_LIST_ENTRIES = 50;

/** Caption tracks that are listed, and languages into which these can be translated. There are some 200 languages. */
export const CAPTION_TRACKS = 1000;
