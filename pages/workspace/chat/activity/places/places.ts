import { parseAddress } from "@zundra/protocol/addresses";
import { firstText } from "../../../facts/tools/tool-call.ts";
import type { Fields } from "../media/media-result.ts";
import { recordsIn } from "../media/media-result.ts";

/** A place on a map, as tools and agents tell of it. */
export type Place = Fields;

const mapsHost = /^maps\.google\.(?:com|[a-z]{2}|com?\.[a-z]{2})$/;
const mainHost = /^(?:www\.)?google\.(?:com|[a-z]{2}|com?\.[a-z]{2})$/;

function isMapsPage({ hostname, pathname }: URL): boolean {
  if (hostname === "maps.app.goo.gl") return pathname.length > 1;
  if (hostname === "goo.gl") return pathname.startsWith("/maps/");
  if (mapsHost.test(hostname)) return true;
  return mainHost.test(hostname) && (pathname === "/maps" || pathname.startsWith("/maps/"));
}

/** The page of a place on Google Maps; nothing for any other address. */
export function mapsUrlOf({ mapsUrl, googleMapsUrl }: Place): URL | undefined {
  const url = parseAddress(mapsUrl ?? googleMapsUrl);
  const isPlain =
    url?.protocol === "https:" && url.port === "" && url.username === "" && url.password === "";
  return isPlain && isMapsPage(url) ? url : undefined;
}

/** What a place is called, without what the website puts around it. */
export const cleanPlaceTitle = ({ name, title }: Place): string =>
  firstText([name, title])
    .replace(/\s*[-–—|]\s*Google Maps$/i, "")
    .replace(/^Review of /i, "")
    .trim();

function placeIdOf(place: Place): string | undefined {
  const query = mapsUrlOf(place)?.searchParams;
  const given = [place.placeId, query?.get("query_place_id"), query?.get("place_id")];
  const id = firstText(given).replace(/^places\//, "");
  return /^[\w-]+$/.test(id) ? id : undefined;
}

/** How a page was found and in what language it is shown says nothing of the place. */
const passingParameter = /^(?:utm_.*|g_.*|review.*|entry|hl|authuser|output)$/i;

function comparedAddress(url: URL, withFragment: boolean): string {
  const address = new URL(url);
  const query = [...address.searchParams]
    .filter(([name]) => !passingParameter.test(name))
    .toSorted(([one], [other]) => (one < other ? -1 : Number(one > other)));
  address.search = new URLSearchParams(query).toString();
  if (!withFragment) address.hash = "";
  return address.href;
}

/** The same text for all that is known to be one place. */
export function placeKey(place: Place): string {
  const id = placeIdOf(place);
  if (id) return `place:${id}`;
  const url = mapsUrlOf(place);
  const cid = url?.searchParams.get("cid") ?? url?.searchParams.get("ftid");
  if (cid) return `cid:${cid}`;
  if (url) return comparedAddress(url, true);
  return `${cleanPlaceTitle(place)}:${firstText([place.address])}`;
}

/** Every text by which a place can be known again. */
export function placeKeysOf(place: Place): string[] {
  const url = mapsUrlOf(place);
  if (!url) return [];
  const id = placeIdOf(place);
  const cid = url.searchParams.get("cid") ?? "";
  const ftid = (url.searchParams.get("ftid") ?? "").toLowerCase();
  const isOwnPage = !/^\/(?:maps\/?)?$/.test(url.pathname) || url.search !== "";
  return [
    ...(id ? [`place:${id}`] : []),
    ...(/^\d+$/.test(cid) ? [`cid:${cid}`] : []),
    ...(/^0x[\da-f]+:0x[\da-f]+$/.test(ftid) ? [`ftid:${ftid}`] : []),
    ...(isOwnPage ? [comparedAddress(url, false)] : []),
  ];
}

const isSet = (value: unknown) => value != null && value !== "";

/** Each place once, with all that is known of it. */
export function mergePlaces(list: unknown): Place[] {
  const places = new Map<string, Place>();
  for (const place of recordsIn(list)) {
    if (!cleanPlaceTitle(place)) continue;
    const key = placeKey(place);
    const told = Object.entries(places.get(key) ?? {}).filter(([, value]) => isSet(value));
    places.set(key, { ...place, ...Object.fromEntries(told) });
  }
  return [...places.values()];
}

const coordinates = /^-?\d{1,3}(?:\.\d+)?, *-?\d{1,3}(?:\.\d+)?$/;

/** The address of a map that shows the place; nothing where only its name is known. */
export function placeEmbedUrl(place: Place): string | undefined {
  const query = mapsUrlOf(place)?.searchParams;
  const cid = query?.get("cid") ?? "";
  const point = query?.get("q") ?? query?.get("query") ?? "";
  const shown = /^\d+$/.test(cid) ? ["cid", cid] : ["q", coordinates.test(point) ? point : ""];
  if (!shown[1]) return undefined;
  return `https://www.google.com/maps?${new URLSearchParams([shown, ["output", "embed"]])}`;
}

/** Finds the place that a link leads to among those that a turn has found. */
export function placeLinkResolver(
  places: readonly Place[],
): (address: string) => Place | undefined {
  const byKey = new Map<string, Place | "ambiguous">();
  for (const place of mergePlaces(places)) {
    for (const key of placeKeysOf(place)) {
      const known = byKey.get(key);
      const isOther =
        known === "ambiguous" || (known !== undefined && placeKey(known) !== placeKey(place));
      byKey.set(key, isOther ? "ambiguous" : (known ?? place));
    }
  }
  return (address) => {
    const found = new Map<string, Place>();
    for (const key of placeKeysOf({ mapsUrl: address })) {
      const place = byKey.get(key);
      if (place && place !== "ambiguous") found.set(placeKey(place), place);
    }
    return found.size === 1 ? [...found.values()][0] : undefined;
  };
}
