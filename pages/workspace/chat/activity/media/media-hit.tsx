import type { MouseEvent } from "react";
import { ChatImage } from "../../../content/images/chat-image.tsx";
import { Icon } from "../../../kit/icons/icon.tsx";
import { useTranslation } from "../../../store/language.tsx";
import "./media-hit.css";

interface MediaHitProps {
  chatId: string;
  kind: "video" | "audio";
  title: string;
  /** Who made it, where, when. */
  facts: readonly (string | false | undefined)[];
  thumbnail?: string | undefined;
  duration?: string | undefined;
  /** Nothing for what can't be opened. */
  address?: string | undefined;
  onOpen?: (() => void) | undefined;
  onImageLoad?: (() => void) | undefined;
}

/** A film or a piece of music that was found: a small picture, and what it is. */
export function MediaHit(props: MediaHitProps) {
  const { chatId, kind, title, thumbnail, duration, address, onOpen, onImageLoad } = props;
  const { t } = useTranslation();
  const sign = <Icon name={kind === "video" ? "film" : "audio"} />;
  const facts = props.facts.filter(Boolean).join(" · ");
  const content = (
    <>
      <span className="media-hit-picture">
        {thumbnail ? (
          <ChatImage
            chatId={chatId}
            source={thumbnail}
            fallback={sign}
            onLoad={onImageLoad}
            isAsked
          />
        ) : (
          sign
        )}
        {duration && <span className="media-hit-duration">{duration}</span>}
      </span>
      <span className="media-hit-words">
        <bdi className="media-hit-title">{title}</bdi>
        {facts && <bdi className="media-hit-facts">{facts}</bdi>}
      </span>
      {onOpen && <Icon name="openArtifact" className="detail-opens" />}
    </>
  );
  if (!onOpen || address === undefined) {
    return (
      <div className="media-hit" data-kind={kind}>
        {content}
      </div>
    );
  }
  const follow = (event: MouseEvent) => {
    event.preventDefault();
    onOpen();
  };
  return (
    <a
      className="media-hit"
      data-kind={kind}
      href={address}
      aria-label={`${title} · ${t("canvas.openInCanvas")}`}
      data-tooltip={address}
      onClick={follow}
    >
      {content}
    </a>
  );
}
