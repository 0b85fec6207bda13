/*
 * Describes the fields of cards as nested tables whose leaves convert text into values. Small
 * tables such as `image`, `event` and `action` are reused in larger ones, up to the set of all
 * cards. A table must be declared before those that contain it, because they read it as soon as
 * the module loads. The classes in ad-cards look fields up by the same names, so a name changed
 * here must change there too.
 */
import { hasOwn } from '../../../base/values/own-properties';

/** Converts an attribute's text into the value of a field. */
type CardFieldReader = (text: string) => unknown;

/** Describes a part of a card. Each field is an attribute, another part, or a list of parts. */
export interface CardSchema {
  /**
   * A function stands for an attribute, an object for a single part, and an array with one table
   * for a list of such parts.
   */
  readonly [field: string]: CardFieldReader | CardSchema | readonly [CardSchema];
}

/** The types of cards. Ad documents contain these names, and also those of the enums below. */
export enum CardTypeCode {
  /**
   * The numbers follow from the order, so a new name in the middle would shift all that come after
   * it. 0 is also what `getCardType` returns for a card without a type.
   */
  TYPE_NONE,
  TYPE_PRODUCT,
  TYPE_APP,
  TYPE_VOTE,
  TYPE_WEBSITE,
  TYPE_LOCATION,
  TYPE_STORE_VISITS,
  TYPE_FORMFILL,
  TYPE_CALL,
}

/**
 * `AdCardEvent` returns these codes, with 0 for an event without a type.
 */
export enum CardEventTypeCode {
  TYPE_NONE,
  TYPE_IMPRESSION,
  TYPE_EXPAND,
  TYPE_COLLAPSE,
  TYPE_DISMISS,
  TYPE_HEADLINE_CLICK,
  TYPE_ACTION,
  TYPE_IMPRESSION_GALLERY,
  TYPE_IMPRESSION_ENDCAP,
  TYPE_ACTION_ENDCAP,
  TYPE_COLLAPSE_ENDCAP,
  TYPE_DISMISS_ENDCAP,
  TYPE_TERMINATING_ACTION,
  TYPE_ERROR,
}

/**
 * Some names also occur in the enums above with other numbers: `TYPE_VOTE` is 18 here but 3 for a
 * card, and `TYPE_COLLAPSE` is 17 here but 3 for an event. A code therefore means nothing without
 * its enum.
 */
enum ActionTypeCode {
  TYPE_NONE,
  TYPE_HEADLINE,
  TYPE_CHANNEL,
  TYPE_VIDEO,
  TYPE_APPLICATION_STORE,
  TYPE_ATTRIBUTION,
  TYPE_SUBSCRIPTION,
  TYPE_PLAYLIST,
  TYPE_IRDB,
  TYPE_MERCH,
  TYPE_FUNDRAISING,
  TYPE_RESULTS,
  TYPE_RESPONSE,
  TYPE_INTERNAL,
  TYPE_DOBRANE,
  TYPE_SENNOW,
  TYPE_EXTERNAL,
  TYPE_COLLAPSE,
  TYPE_VOTE,
  TYPE_INLINE_APPLICATION_STORE,
  TYPE_ENGAGEMENT_PANEL,
  TYPE_SLAP,
  TYPE_CALL_PROMPT,
  TYPE_NORBIX_MAP_DIRECTIONS,
  TYPE_NORBIX_MAP_PLACES,
  TYPE_SUBMIT_USER_INFO,
  TYPE_APPLICATION_ENGAGEMENT,
}

enum ProminenceCode {
  PROMINENCE_NONE,
  PROMINENCE_HIGHLIGHT,
  PROMINENCE_FEATURE,
}

/**
 * Unlike in the other enums, 0 is a real value here, so a check for truth would miss the bottom
 * left.
 */
enum AttributionPositionCode {
  POSITION_BOTTOM_LEFT,
  POSITION_TOP_LEFT,
  POSITION_TOP_RIGHT,
  POSITION_BOTTOM_RIGHT,
}

enum BadgeIconTypeCode {
  BADGE_ICON_TYPE_UNKNOWN,
  BADGE_ICON_TYPE_RETAIL,
  BADGE_ICON_TYPE_HOTELS,
  BADGE_ICON_TYPE_FLIGHTS,
  BADGE_ICON_TYPE_OTHER,
}

enum FormfillFieldTypeCode {
  FORMFILL_FIELD_TYPE_UNKNOWN,
  FORMFILL_FIELD_TYPE_USER_EMAIL,
  FORMFILL_FIELD_TYPE_USER_NAME,
  FORMFILL_FIELD_TYPE_USER_PHONE_NUMBER,
}

/**
 * Sunday is 1 and Saturday 7, one more than what `Date.getDay` returns.
 */
enum DayOfWeekCode {
  DAY_UNKNOWN,
  DAY_SUNDAY,
  DAY_MONDAY,
  DAY_TUESDAY,
  DAY_WEDNESDAY,
  DAY_THURSDAY,
  DAY_FRIDAY,
  DAY_SATURDAY,
}

const text: CardFieldReader = (value) => value;
/**
 * Drops what follows the leading digits: "4.7" becomes 4. A text without a leading number becomes
 * NaN, which `getCardField` doesn't replace with the default value.
 */
const whole: CardFieldReader = (value) => Number.parseInt(value, 10);
const decimal: CardFieldReader = (value) => Number.parseFloat(value);
/** Every text except "false" means true. */
const flag: CardFieldReader = (value) => value !== 'false';

/**
 * Returns a reader that turns a name into its number, such as "TYPE_WEBSITE" into 4. An unknown
 * name gives undefined, for which `getCardField` returns its default value. Checking own
 * properties keeps inherited names such as "toString" out.
 */
function codeOf(codes: Readonly<Record<string, string | number>>): CardFieldReader {
  return (name) => {
    // Ignores a text such as "1": enums also contain their numbers, with the names as values.
    const code = hasOwn(codes, name) ? codes[name] : undefined;
    return typeof code === 'number' ? code : undefined;
  };
}

const image: CardSchema = { image_url: text, thumbnail_url: text, image_height: whole, image_width: whole };

const event: CardSchema = { type: codeOf(CardEventTypeCode), base_url: text };

/**
 * Used for the actions of a card and of an offer alike. The list of events belongs to the action,
 * apart from those of the card around it.
 */
const action: CardSchema = {
  type: codeOf(ActionTypeCode),
  id: text,
  link_url: text,
  title: text,
  image,
  event: [event],
  target: text,
  priority: text,
};

const adCard: CardSchema = {
  headline: text,
  description: text,
  attribution_icon_url: text,
  skippable_seconds: whole,
  attribution_position: codeOf(AttributionPositionCode),
};

/**
 * Prices stay texts, so they are shown as written and can't be used for sums without conversion.
 */
const offer: CardSchema = {
  merchant: text,
  price: text,
  shipping: text,
  shipping_tax: text,
  condition: text,
  unit_price: text,
  energy_label: text,
  description: text,
  rating: decimal,
  review_text: text,
  action: [action],
  event: [event],
  doc_id: text,
  catalog_id: text,
};

/**
 * The schema takes any number of offers, but `ProductCard` only gives access to the first.
 */
const productCard: CardSchema = {
  headline: text,
  image,
  description: text,
  rating: decimal,
  review_text: text,
  offer: [offer],
  badge_text: text,
  badge_icon_type: codeOf(BadgeIconTypeCode),
};

const appCard: CardSchema = {
  app_id: text,
  app_name: text,
  icon: image,
  price: text,
  rating_image: text,
  review_count: whole,
  app_store_logo: image,
  button_text: text,
  screenshots: [image],
  rating: decimal,
  back_button_text: text,
  screenshots_text: text,
  cover_photo: image,
  description: text,
};

const formfillCard: CardSchema = {
  invitation_headline: text,
  invitation_description: text,
  icon: image,
  invitation_cta: text,
  form_headline: text,
  advertiser_name: text,
  email_key: text,
  formfill_field_infos: [
    { formfill_field_type: codeOf(FormfillFieldTypeCode), norbix_form_column_id: text, is_field_optional: flag },
  ],
};

/**
 * A missing flag is read as false by `getCardFlag`, whereas an attribute with an empty text is
 * converted to true.
 */
const placement: CardSchema = {
  hide_in_drawer: flag,
  show_in_endcap: flag,
  show_in_companion: flag,
  show_in_cta: flag,
  override_clickthrough: flag,
  show_in_promotion_shelf: flag,
};

/**
 * The address is a part with two texts here, but a single text in `location_card`.
 */
const merchantLocation: CardSchema = {
  icon: image,
  location_image: image,
  display_name: text,
  latitude_e7: whole,
  longitude_e7: whole,
  address: { display_address: text, city_province: text },
  display_phone_number: text,
  open_hours: [{ day_of_week: codeOf(DayOfWeekCode), display_day_of_week: text, display_hours: text }],
  closing_time_today: text,
  images: [image],
  distance_to_user_meters: whole,
  average_rating: whole,
  num_reviews: whole,
  num_five_star_reviews: whole,
  num_four_star_reviews: whole,
  num_three_star_reviews: whole,
  num_two_star_reviews: whole,
  num_one_star_reviews: whole,
};

/**
 * Parts for all types of cards stand side by side, and nothing here ties a part to the card's
 * `type`. Code that needs a certain part has to check the type itself, as card-companions does.
 */
const card: CardSchema = {
  type: codeOf(CardTypeCode),
  version: { major_version: whole, minor_version: whole },
  priority: whole,
  /** A text, because the number may be too large. */
  start_time_ms: text,
  end_time_ms: text,
  action: [action],
  event: [event],
  ad_card: adCard,
  product_card: productCard,
  app_card: appCard,
  website_card: { headline: text, description: text, icon: image, banner_image: image },
  formfill_card: formfillCard,
  call_card: { formatted_phone_number: text, merchant_name: text, call_cta_text: text, headline: text, icon: image },
  prominence: codeOf(ProminenceCode),
  social_card: { call_to_action_text: text },
  vote_card: { vote_line_1: text, vote_line_2: text, confirm_line_1: text, confirm_line_2: text },
  sponsored: flag,
  teaser_text: text,
  placement,
  location_card: { latitude_e6: whole, longitude_e6: whole, address: text, image, headline: text },
  merchant_location: merchantLocation,
};

/** The fields of the cards in an ad's document. */
export const cardSetSchema: CardSchema = { card: [card], event: [event] };
