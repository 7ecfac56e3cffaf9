import { pathBaseName } from "@zundra/protocol/paths";
import { useContext, useRef, useState } from "react";
import { classifyImageSource } from "../../facts/links/link-safety.ts";
import type { ImageToken } from "../../facts/markdown/tokens.ts";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { useContextActive } from "../context-active.ts";
import { ProseContext } from "../markdown/prose.ts";
import { ChatImage, useWebImage } from "./chat-image.tsx";
import { ImageActions } from "./image-actions.tsx";
import { ImageLightbox } from "./image-lightbox.tsx";

/** Opens a picture beside the chat. */
function useCanvasOpener(chatId: string, source: string, title: string) {
  const { canvas } = useWorkspace().store;
  const target = classifyImageSource(source);
  if (target.kind === "blocked") return undefined;
  const { kind, value } = target;
  return () =>
    void (kind === "file"
      ? canvas.openCanvasFile(chatId, value, { title, viewMode: "preview" })
      : canvas.openCanvas(
          { id: `image:${chatId}:${value}`, kind: "image", title, dataUrl: value, chatId },
          "preview",
        ));
}

/** A picture in an answer. In a link it is only a picture: the link is what one presses. */
export function ProseImage({ token, isInline }: { token: ImageToken; isInline: boolean }) {
  const { chatId, onImageLoad } = useContext(ProseContext);
  const { t } = useTranslation();
  const place = useRef<HTMLElement>(null);
  const { isActive, handlers } = useContextActive();
  const [isLarge, setLarge] = useState(false);
  const offer = useWebImage(token.href);

  const { href: source, text } = token;
  const target = classifyImageSource(source);
  const filePath = target.kind === "file" ? target.value : undefined;
  const name = filePath && pathBaseName(filePath);
  const alt = text || t("turn.imageAlt");
  const title = token.title || text || name || alt;
  const openCanvas = useCanvasOpener(chatId, source, title);
  const fallback = (message: string) => (
    <span className="artifact-image-unavailable">{text || message}</span>
  );
  const image = <ChatImage {...{ chatId, source, alt, fallback }} isAsked onLoad={onImageLoad} />;
  if (offer) return isInline ? alt : offer;
  if (isInline || target.kind === "blocked") return image;
  return (
    <span
      ref={place}
      className={isActive ? "artifact-image is-context-active" : "artifact-image"}
      data-file={name}
      {...handlers}
    >
      <button
        type="button"
        className="artifact-image-stage"
        aria-label={title}
        onClick={() => setLarge(true)}
      >
        {image}
      </button>
      <ImageActions {...{ chatId, source, filePath, place }} onOpenCanvas={openCanvas} />
      {isLarge && (
        <ImageLightbox
          kind="image"
          {...{ title, alt, chatId, source, filePath }}
          onOpenCanvas={openCanvas}
          onClose={() => setLarge(false)}
        />
      )}
    </span>
  );
}
