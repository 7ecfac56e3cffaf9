import { type FoundPlace, foundPlaceOf } from "@zundra/protocol/tool-finds/places";
import { useEffect, useId, useState } from "react";
import { ArtifactOpenButton } from "../../../content/artifact-open-button.tsx";
import { LinkElement } from "../../../content/links/link-element.tsx";
import { useLinkOpener } from "../../../content/use-link-opener.ts";
import { Icon } from "../../../kit/icons/icon.tsx";
import { ReadingText } from "../../../kit/reading/reading-text.tsx";
import { useTranslation } from "../../../store/language.tsx";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import { compactCount } from "../parts/compact-count.ts";
import { cleanPlaceTitle, mapsUrlOf, mergePlaces, placeEmbedUrl, placeKey } from "./places.ts";
import type { Place } from "./places.ts";
import "./places-card.css";

interface PlacesCardProps {
  places: readonly Place[];
  chatId: string;
}

const fewest = 6;
/** A map that hasn't loaded after so many milliseconds never will. */
const longestLoading = 20_000;

/** Places with a map that shows one of them. */
export function PlacesCard({ places, chatId }: PlacesCardProps) {
  const { t } = useTranslation();
  const [chosen, setChosen] = useState("");
  const [isWhole, setWhole] = useState(false);
  const listed = mergePlaces(places).filter((place) => mapsUrlOf(place));
  const current =
    listed.find((place) => placeKey(place) === chosen) ?? listed.find(placeEmbedUrl) ?? listed[0];
  const map = useMap(current, chatId);
  if (!current) return null;

  const { length: count } = listed;
  const shown = listed.filter((place, index) => isWhole || index < fewest || place === current);
  const isFoldable = listed.some((place, index) => index >= fewest && place !== current);
  return (
    <article
      className={map.address ? "places-card" : "places-card is-list-only"}
      aria-label={t("ui.2923740fe800")}
    >
      {map.address && <PlaceMap map={map} place={current} />}
      <div className="places-list">
        <ul aria-label={t("places.results")}>
          {shown.map((place) => (
            <PlaceEntry
              key={placeKey(place)}
              place={place}
              chatId={chatId}
              isCurrent={place === current && map.address !== undefined}
              onChoose={() => setChosen(placeKey(place))}
            />
          ))}
        </ul>
        {isFoldable && (
          <button
            type="button"
            className="detail-more"
            aria-expanded={isWhole}
            onClick={() => setWhole(!isWhole)}
          >
            {t(isWhole ? "search.fewerPlaces" : "search.allPlaces", { count })}
            <Icon name={isWhole ? "chevronUp" : "chevronDown"} />
          </button>
        )}
        {!map.address && (
          <p className="places-source" translate="no">
            Google Maps
          </p>
        )}
      </div>
    </article>
  );
}

type MapState = ReturnType<typeof useMap>;

/** The map of a place, which may never load; each try has a key of its own. */
function useMap(place: Place | undefined, chatId: string) {
  const { api } = useWorkspace().store;
  const open = useLinkOpener(chatId);
  const frameName = `zundra-map-${useId().replace(/[^\w-]/g, "")}`;
  const [attempt, setAttempt] = useState(0);
  const [loadedKey, setLoadedKey] = useState<string>();
  const [failedKey, setFailedKey] = useState<string>();
  const address = place && placeEmbedUrl(place);
  const key = `${address}:${attempt}`;
  const isLoading = address !== undefined && loadedKey !== key && failedKey !== key;

  useEffect(() => {
    if (!isLoading) return undefined;
    const timer = setTimeout(() => setFailedKey(key), longestLoading);
    return () => clearTimeout(timer);
  }, [isLoading, key]);

  useEffect(
    () =>
      api?.app?.onEmbedFailure?.(({ url }) => {
        if (url === `zundra-map:${frameName}`) setFailedKey(key);
      }),
    [api, frameName, key],
  );
  useEffect(
    () =>
      api?.app?.onEmbedOpenLink?.((link) => {
        if (link.frameName === frameName && mapsUrlOf({ mapsUrl: link.url })) open(link.url);
      }),
    [api, frameName, open],
  );
  return {
    address,
    frameName,
    key,
    isLoading,
    hasFailed: failedKey === key,
    onLoad: () => setLoadedKey(key),
    onError: () => setFailedKey(key),
    retry: () => setAttempt(attempt + 1),
  };
}

function PlaceMap({ map, place }: { map: MapState; place: Place }) {
  const { t } = useTranslation();
  const { address, frameName, key, isLoading, hasFailed } = map;
  return (
    <div className="places-map" aria-busy={isLoading}>
      {!hasFailed && (
        <iframe
          key={key}
          src={address}
          name={frameName}
          title={t("places.mapFor", { name: cleanPlaceTitle(place) })}
          // oxlint-disable-next-line react/iframe-missing-sandbox -- the map has an origin of its own
          sandbox="allow-scripts allow-same-origin allow-popups"
          allowFullScreen
          referrerPolicy="strict-origin-when-cross-origin"
          onLoad={map.onLoad}
          onError={map.onError}
        />
      )}
      {isLoading && (
        <output className="places-note">
          <span className="spinner" />
          {t("places.loading")}
        </output>
      )}
      {hasFailed && (
        <div className="places-note" role="alert">
          <p>{t("places.unavailable")}</p>
          <button type="button" className="button" onClick={map.retry}>
            {t("places.retry")}
          </button>
        </div>
      )}
    </div>
  );
}

interface PlaceEntryProps {
  place: Place;
  chatId: string;
  isCurrent: boolean;
  onChoose: () => void;
}

function ratingText({ rating, userRatingCount: count }: FoundPlace): string {
  if (rating === undefined) return "";
  return [`${rating.toFixed(1)} ★`, count && `(${compactCount(count)})`].filter(Boolean).join(" ");
}

function PlaceEntry({ place, chatId, isCurrent, onChoose }: PlaceEntryProps) {
  const { t } = useTranslation();
  const open = useLinkOpener(chatId);
  const name = cleanPlaceTitle(place);
  const address = mapsUrlOf(place)?.href ?? "";
  const isMapped = placeEmbedUrl(place) !== undefined;
  const found = foundPlaceOf(place);
  const { category, priceLevel, reviewSnippet: told } = found;
  const facts = [ratingText(found), category, priceLevel, found.address]
    .filter(Boolean)
    .join(" · ");
  const words = (
    <>
      <Icon name={isMapped ? "mapPin" : "openArtifact"} />
      <span className="place-words">
        <ReadingText className="place-name" text={name} />
        {facts && <ReadingText text={facts} />}
        {told && (isCurrent || !isMapped) && <ReadingText text={told} />}
      </span>
    </>
  );
  const label = t("places.openPlace", { name });
  return (
    <li className={isCurrent ? "place is-selected" : "place"}>
      {isMapped ? (
        <button
          type="button"
          className="place-control"
          aria-pressed={isCurrent}
          aria-label={t("places.showOnMap", { name })}
          onClick={onChoose}
        >
          {words}
        </button>
      ) : (
        <LinkElement
          className="place-control"
          href={address}
          tooltip={label}
          label={label}
          onOpen={() => open(address)}
        >
          {words}
        </LinkElement>
      )}
      {isMapped && (
        <ArtifactOpenButton label={t("canvas.openInCanvas")} onClick={() => open(address)} />
      )}
    </li>
  );
}
