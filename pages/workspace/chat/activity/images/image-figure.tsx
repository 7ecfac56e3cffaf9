import { pathBaseName } from "@zundra/protocol/paths";
import { useRef, useState } from "react";
import type { CSSProperties, ReactNode } from "react";
import { useContextActive } from "../../../content/context-active.ts";
import { ChatImage } from "../../../content/images/chat-image.tsx";
import { ImageActions } from "../../../content/images/image-actions.tsx";
import { ImageLightbox } from "../../../content/images/image-lightbox.tsx";
import { classifyImageSource } from "../../../facts/links/link-safety.ts";
import { Icon } from "../../../kit/icons/icon.tsx";
import { ReadingText } from "../../../kit/reading/reading-text.tsx";
import { useTranslation } from "../../../store/language.tsx";
import { MediaGalleryCaption } from "./image-caption.tsx";
import type { ImageSize } from "./image-rows.ts";
import { useImageOpener } from "./use-image-opener.ts";
import "./image-figure.css";

export interface ShownImage {
  /** A file, or an address. */
  path: string;
  title?: string | undefined;
  /** Who made it, or where it was found. */
  sourceLabel?: string | undefined;
}

interface ArtifactImageFigureProps {
  chatId: string;
  turnId?: string | undefined;
  image: ShownImage;
  /** Off where the canvas shows it already. */
  allowCanvas?: boolean | undefined;
  /** How large it is drawn. */
  size?: ImageSize | undefined;
  /** Where it stands. */
  style?: CSSProperties | undefined;
  /** How large it is. */
  dimensions?: ImageSize | undefined;
  onMeasure?: ((size: ImageSize) => void) | undefined;
  onImageLoad?: (() => void) | undefined;
  /** The page on which it was found. */
  externalUrl?: string | undefined;
  /** The file to show or fetch in place of the one that is drawn. */
  originalPath?: string | undefined;
  /** The user asked for it, or a tool found it. */
  isAsked?: boolean | undefined;
  /** Stands in the caption in place of the source's name. */
  children?: ReactNode;
}

const dimensionsText = (size: ImageSize | undefined) =>
  size && size.width > 0 && size.height > 0 ? `${size.width} × ${size.height} px` : "";

/** A picture with its caption and what can be done with it. */
export function ArtifactImageFigure(props: ArtifactImageFigureProps) {
  const { chatId, turnId, image, allowCanvas = true, size, style, dimensions, children } = props;
  const { t } = useTranslation();
  const place = useRef<HTMLElement>(null);
  const { isActive, handlers } = useContextActive();
  const [isLarge, setLarge] = useState(false);

  const { path: source, sourceLabel } = image;
  const target = classifyImageSource(source);
  const filePath = target.kind === "file" ? target.value : undefined;
  const alt = image.title || t("turn.imageAlt");
  const opener = useImageOpener({ chatId, turnId, source, title: alt });
  const onOpenCanvas = allowCanvas ? opener : undefined;
  const facts = [sourceLabel, dimensionsText(dimensions)].filter(Boolean).join(" · ");

  const measure = ({ naturalWidth: width, naturalHeight: height }: HTMLImageElement) => {
    if (width > 0 && height > 0) props.onMeasure?.({ width, height });
    props.onImageLoad?.();
  };
  const preview = () => setLarge(true);
  return (
    <figure
      ref={place}
      className={
        isActive ? "artifact-image is-framed is-context-active" : "artifact-image is-framed"
      }
      data-file={filePath && pathBaseName(filePath)}
      style={size ? { ...style, width: size.width } : style}
      {...handlers}
    >
      <button
        type="button"
        className="artifact-image-stage"
        aria-label={[alt, facts].filter(Boolean).join(" · ")}
        style={size && { height: size.height }}
        onClick={preview}
      >
        <ChatImage
          chatId={chatId}
          source={source}
          alt={alt}
          onLoad={measure}
          isAsked={props.isAsked}
          fallback={
            <span className="artifact-image-missing">
              <Icon name="image" />
              {t("turn.imageUnavailable")}
            </span>
          }
        />
      </button>
      <ImageActions
        filePath={props.originalPath ?? filePath}
        {...{ chatId, source, place, onOpenCanvas }}
      />
      {(image.title || facts || children) && (
        <MediaGalleryCaption onPreview={preview}>
          {image.title && <ReadingText text={image.title} data-tooltip={facts || undefined} />}
          {children ?? (!image.title && facts)}
        </MediaGalleryCaption>
      )}
      {isLarge && (
        <ImageLightbox
          kind="image"
          title={alt}
          externalUrl={props.externalUrl}
          onClose={() => setLarge(false)}
          {...{ chatId, source, filePath, onOpenCanvas }}
        />
      )}
    </figure>
  );
}
