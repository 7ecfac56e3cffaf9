import { useState } from "react";
import { useTranslation } from "../../../store/language.tsx";
import { firstText } from "../../../facts/tools/tool-call.ts";
import { useLinkOpener } from "../../../content/use-link-opener.ts";
import { LabelledLine } from "../parts/labelled-line.tsx";
import { WholeToggle } from "../parts/whole-toggle.tsx";
import "../sources/source-chips.css";
import { cleanPlaceTitle, placeKey } from "./places.ts";
import type { Place } from "./places.ts";

const fewest = 6;

interface PlacesSearchSectionProps {
  places: readonly Place[];
  chatId: string;
}

/** Places that a search found, by name. */
export function PlacesSearchSection({ places, chatId }: PlacesSearchSectionProps) {
  const { t } = useTranslation();
  const open = useLinkOpener(chatId);
  const [isWhole, setWhole] = useState(false);
  const { length: count } = places;
  if (count === 0) return null;
  return (
    <LabelledLine icon="mapPin" title={t("search.places")}>
      {places.slice(0, isWhole ? count : fewest).map((place) => {
        const address = firstText([place.mapsUrl, place.googleMapsUrl]);
        return (
          <button
            key={placeKey(place)}
            type="button"
            className="source-chip"
            data-tooltip={address}
            onClick={() => open(address)}
          >
            <bdi>{cleanPlaceTitle(place)}</bdi>
          </button>
        );
      })}
      {count > fewest && (
        <WholeToggle isWhole={isWhole} onChange={setWhole}>
          {t(isWhole ? "search.fewerPlaces" : "search.allPlaces", { count })}
        </WholeToggle>
      )}
    </LabelledLine>
  );
}
