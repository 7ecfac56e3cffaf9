import { isGroundingRedirectHost } from "@zundra/protocol/addresses";
import { isRecord } from "@zundra/protocol/values";
import { useTranslation } from "../../../store/language.tsx";
import { firstText } from "../../../facts/tools/tool-call.ts";
import { PlacesCard } from "../places/places-card.tsx";
import { sourceCollector } from "../../../facts/links/source-collector.ts";
import { SourceChips } from "../sources/source-chips.tsx";
import { CommunitySourceCard } from "../web/community-source-card.tsx";
import { GoogleWorkspaceCard } from "../workspace/google-cards.tsx";
import { InteractiveChartCard } from "./chart-card.tsx";
import { MediaGallery } from "./media-gallery.tsx";
import {
  isChart,
  isCommunitySource,
  isPodcast,
  recordsIn,
  workspaceItemOf,
} from "./media-result.ts";
import { AudioSourceCard } from "./media-source-card.tsx";
import { PodcastStudioCard } from "./podcast-card.tsx";
import type { Fields, MediaResult } from "./media-result.ts";

interface RichMediaStackProps {
  payload: MediaResult;
  chatId: string;
  toolItemId?: string | undefined;
  onImageLoad?: (() => void) | undefined;
}

/** What a tool found or made, in the card that shows it best. */
export function RichMediaStack({ payload, chatId, toolItemId, onImageLoad }: RichMediaStackProps) {
  const place = { chatId, onImageLoad };
  const { enriched, embedSpec, embed } = payload;
  for (const [list, kind] of [
    [recordsIn(payload.videos), "video"],
    [recordsIn(payload.tracks), "audio"],
  ] as const) {
    if (list.length > 0) return <PlayableList list={list} kind={kind} {...place} />;
  }
  if (isPodcast(payload)) return <PodcastStudioCard payload={payload} chatId={chatId} />;
  const images = recordsIn(payload.images);
  if (images.length > 0) return <MediaGallery images={images} {...place} />;
  if (isChart(payload)) {
    return <InteractiveChartCard payload={payload} chatId={chatId} toolItemId={toolItemId} />;
  }
  const places = recordsIn(payload.places);
  if (places.length > 0) return <PlacesCard places={places} chatId={chatId} />;
  const workspaceItem = workspaceItemOf(payload);
  if (workspaceItem) return <GoogleWorkspaceCard payload={workspaceItem} chatId={chatId} />;
  const items = recordsIn(payload.items);
  if (items.length > 0) return <CommunityItems items={items} chatId={chatId} />;

  const sources = recordsIn(payload.sources).filter(isCommunitySource);
  const entries = [sources, recordsIn(enriched)].find((list) => list.length > 0);
  const whole = isRecord(enriched) ? enriched : (embedSpec ?? embed) ? payload : undefined;
  return (entries ?? (whole ? [whole] : [])).map((item, index) => (
    // oxlint-disable-next-line react/no-array-index-key -- sources may lack an address
    <CommunitySourceCard key={index} item={item} chatId={chatId} />
  ));
}

interface PlayableListProps extends Pick<RichMediaStackProps, "chatId" | "onImageLoad"> {
  list: readonly Fields[];
  kind: "audio" | "video";
}

function PlayableList({ list, ...about }: PlayableListProps) {
  return (
    <div className="detail-card">
      {list.map((entry, index) => (
        // oxlint-disable-next-line react/no-array-index-key -- films may lack an address
        <AudioSourceCard key={index} entry={entry} {...about} />
      ))}
    </div>
  );
}

interface CommunityItemsProps {
  items: readonly Fields[];
  chatId: string;
}

function CommunityItems({ items, chatId }: CommunityItemsProps) {
  const { t } = useTranslation();
  const { sources, addSource } = sourceCollector();
  const cards = items.flatMap((item, index) => {
    const enriched = isRecord(item.enriched) ? item.enriched : {};
    const url = firstText([item.resolvedUrl, enriched.url, item.url]);
    if (isGroundingRedirectHost(url)) {
      addSource(firstText([item.title, enriched.title]), url);
      return [];
    }
    const records = recordsIn(item.records);
    if (records.length > 0) {
      return [
        <section key={index}>
          <p className="card-note">{t("ui.16592f7749bd")}</p>
          {records.map((record, place) => (
            // oxlint-disable-next-line react/no-array-index-key -- records may lack an address
            <CommunitySourceCard key={place} item={record} chatId={chatId} />
          ))}
        </section>,
      ];
    }
    const merged = {
      ...item,
      ...enriched,
      url: firstText([item.resolvedUrl, enriched.url, item.url]),
      summary: enriched.textSnippet ?? "",
    };
    return [<CommunitySourceCard key={index} item={merged} chatId={chatId} />];
  });
  return (
    <>
      {cards}
      <SourceChips sources={sources} chatId={chatId} />
    </>
  );
}
