import { isRecord } from "@zundra/protocol/values";
import { useRef, useState } from "react";
import { ChatImage } from "../../../content/images/chat-image.tsx";
import { ImageActions } from "../../../content/images/image-actions.tsx";
import { ImageLightbox } from "../../../content/images/image-lightbox.tsx";
import { classifyImageSource } from "../../../facts/links/link-safety.ts";
import { useTranslation } from "../../../store/language.tsx";
import type { CardItem, CardPlace } from "../card-call.ts";
import { useImageOpener } from "./use-image-opener.ts";
import "./inline-images.css";

interface InlineImageProps {
  chatId: string;
  source: string;
  alt: string;
  onImageLoad?: (() => void) | undefined;
}

/** A picture that a tool answered. */
export function InlineImage({ chatId, source, alt, onImageLoad }: InlineImageProps) {
  const place = useRef<HTMLElement>(null);
  const [isLarge, setLarge] = useState(false);
  const target = classifyImageSource(source);
  const filePath = target.kind === "file" ? target.value : undefined;
  const onOpenCanvas = useImageOpener({ chatId, source, title: alt });
  return (
    <figure ref={place} className="artifact-image inline-image">
      <button
        type="button"
        className="artifact-image-stage"
        aria-label={alt}
        onClick={() => setLarge(true)}
      >
        <ChatImage chatId={chatId} source={source} alt={alt} onLoad={onImageLoad} />
      </button>
      <ImageActions {...{ chatId, source, filePath, place, onOpenCanvas }} />
      {isLarge && (
        <ImageLightbox
          kind="image"
          title={alt}
          {...{ chatId, source, filePath, onOpenCanvas }}
          onClose={() => setLarge(false)}
        />
      )}
    </figure>
  );
}

const shownTypes = new Set<unknown>(["image/png", "image/jpeg", "image/webp", "image/gif"]);

/** The pictures in a tool's answer, as addresses. */
export function inlineImagesOf({ result, contentItems }: CardItem): string[] {
  const parts = isRecord(result) && Array.isArray(result.content) ? result.content : contentItems;
  if (!Array.isArray(parts)) return [];
  return parts.filter(isRecord).flatMap(({ type, data, mimeType }) => {
    const isShown = type === "image" && typeof data === "string" && shownTypes.has(mimeType);
    return isShown ? [`data:${String(mimeType)};base64,${data}`] : [];
  });
}

export function InlineImages({ item, chatId, onImageLoad }: CardPlace & { item: CardItem }) {
  const { t } = useTranslation();
  return inlineImagesOf(item).map((source, index) => (
    <InlineImage
      // oxlint-disable-next-line react/no-array-index-key -- pictures have no other name
      key={index}
      chatId={chatId}
      source={source}
      alt={t("turn.toolImageAlt")}
      onImageLoad={onImageLoad}
    />
  ));
}
