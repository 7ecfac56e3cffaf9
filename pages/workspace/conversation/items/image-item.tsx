import { pathBaseName } from "@zundra/protocol/paths";
import { useState } from "react";
import { shortenUuidName } from "../../paths/tool-paths.ts";
import { useTranslation } from "../../store/language.tsx";
import { ChatImage } from "../../transcript/images/chat-image.tsx";
import { ImageLightbox } from "../../transcript/images/image-lightbox.tsx";
import { useChatFacts } from "../chat-facts.ts";
import { useFollowBottom } from "../follow-bottom.ts";
import { imagePathOf } from "../turn/turn-pieces.ts";
import type { ShownItem } from "../turn/turn-items.ts";

/** A picture that the agent made or looked at. */
export function ImageItem({ item }: { item: ShownItem }) {
  const { t } = useTranslation();
  const { id: chatId } = useChatFacts();
  const followBottom = useFollowBottom();
  const [isShown, setShown] = useState(false);
  const path = imagePathOf(item);
  if (!path) return null;
  const name = shortenUuidName(pathBaseName(path));
  return (
    <figure className="turn-image" data-file={pathBaseName(path)}>
      <button type="button" aria-label={name} onClick={() => setShown(true)}>
        <ChatImage
          chatId={chatId}
          source={path}
          alt={item.title || t("turn.imageAlt")}
          onLoad={followBottom}
        />
      </button>
      <figcaption>{name}</figcaption>
      {isShown && (
        <ImageLightbox
          kind="image"
          title={name}
          chatId={chatId}
          source={path}
          filePath={path}
          onClose={() => setShown(false)}
        />
      )}
    </figure>
  );
}
