import { Fragment, useCallback, useState } from "react";
import { ImageMosaic } from "../../activity/images/image-mosaic.tsx";
import type { ImageDimensions } from "../../activity/images/image-mosaic.tsx";
import type { ShownImage } from "../../activity/images/image-figure.tsx";
import type { ImageSize } from "../../activity/images/image-rows.ts";
import { MediaEmbedEntry } from "../../activity/media/embed-entry.tsx";
import { MediaGallery } from "../../activity/media/media-gallery.tsx";
import { PlacesCard } from "../../activity/places/places-card.tsx";
import { cacheLifetime } from "../../../facts/caches/chat-view-caches.ts";
import { chatViewCachesOf } from "../../../store/chat-view-resources.ts";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import { LocalMediaPlayer } from "../../../content/media/media-player.tsx";
import { useChatFacts } from "../chat-facts.ts";
import { useFollowBottom } from "../follow-bottom.ts";
import { useTurnFacts } from "../turn/turn-facts.ts";
import { Showcases } from "./showcases.tsx";
import type { AnswerReference } from "./turn-media.ts";

/** How large the pictures of a turn are; drawn again, it has its places at once. */
function useDimensions(key: string): [ImageDimensions, (image: string, size: ImageSize) => void] {
  const { store } = useWorkspace();
  const { dimensions } = chatViewCachesOf(store);
  const [sizes, setSizes] = useState<ImageDimensions>(
    () => (dimensions.peek(key) as ImageDimensions | undefined) ?? new Map(),
  );
  const measure = useCallback(
    (image: string, size: ImageSize) =>
      setSizes((known) => {
        const before = known.get(image);
        if (before?.width === size.width && before.height === size.height) return known;
        const next = new Map(known).set(image, size);
        dimensions.set(key, next, cacheLifetime);
        return next;
      }),
    [dimensions, key],
  );
  return [sizes, measure];
}

/** Pictures of a turn, side by side. */
export function TurnImages({ images }: { images: readonly ShownImage[] }) {
  const { id: chatId } = useChatFacts();
  const { id: turnId } = useTurnFacts();
  const followBottom = useFollowBottom();
  const [dimensions, measure] = useDimensions(`${chatId} turn-dimensions:${turnId}`);
  return (
    <ImageMosaic
      {...{ chatId, turnId, images, dimensions }}
      onMeasure={measure}
      onImageLoad={followBottom}
    />
  );
}

/** What an answer names: things of one kind stand together. */
export function AnswerImages({ references }: { references: readonly AnswerReference[] }) {
  const { id: chatId } = useChatFacts();
  const followBottom = useFollowBottom();
  const images = references.flatMap(({ image }) => image ?? []);
  const found = references.map((reference) => reference.found).filter((image) => image != null);
  const places = references.map(({ place }) => place).filter((place) => place != null);
  return (
    <>
      {images.length > 0 && <TurnImages images={images} />}
      {found.length > 0 && (
        <MediaGallery
          images={found}
          chatId={chatId}
          presentation="answer"
          onImageLoad={followBottom}
        />
      )}
      {places.length > 0 && <PlacesCard places={places} chatId={chatId} />}
      {references.map(({ keys: [key], file, played, showcase }) => (
        <Fragment key={key}>
          {file && <LocalMediaPlayer chatId={chatId} {...file} />}
          {played?.embed && (
            <MediaEmbedEntry entry={played.entry} embed={played.embed} chatId={chatId} />
          )}
          {showcase && <Showcases showcases={[showcase]} />}
        </Fragment>
      ))}
    </>
  );
}
