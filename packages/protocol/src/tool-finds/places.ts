import { firstText, recordsIn } from "../values.ts";

/** A place on Google Maps. What isn't known of it is said to be unknown, as with films. */
export type FoundPlace = {
  title: string;
  mapsUrl: string;
  placeId: string | undefined;
  address: string | undefined;
  /** Up to 5. */
  rating: number | undefined;
  userRatingCount: number | undefined;
  category: string | undefined;
  priceLevel: string | undefined;
  reviewSnippet: string | undefined;
};

const positive = (value: unknown) => (Number(value) > 0 ? Number(value) : undefined);

const text = (...values: unknown[]) => firstText(values) || undefined;

/** A place, also where others have told of it, who have names of their own for some facts. */
export function foundPlaceOf(place: Record<string, unknown>): FoundPlace {
  const [review] = recordsIn(place.reviews);
  const rating = positive(place.rating);
  return {
    title: firstText([place.name, place.title]),
    mapsUrl: firstText([place.mapsUrl, place.googleMapsUrl]),
    placeId: text(place.placeId),
    address: text(place.address),
    rating: rating !== undefined && rating <= 5 ? rating : undefined,
    userRatingCount: positive(place.userRatingCount ?? place.reviewCount),
    category: text(place.category),
    priceLevel: text(place.priceLevel),
    reviewSnippet: text(place.reviewSnippet, place.summary, review?.text),
  };
}
