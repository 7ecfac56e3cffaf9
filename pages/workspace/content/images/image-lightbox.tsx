import { useId, useRef, useState } from "react";
import { Dialog } from "../../kit/dialog.tsx";
import { IconButton } from "../../kit/icon-button.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import { ArtifactOpenButton } from "../artifact-open-button.tsx";
import { useDiagram } from "../diagrams/diagram-cache.ts";
import { useDiagramColours } from "../diagrams/diagram-colours.ts";
import { DiagramCopyButtons } from "../diagrams/diagram-copy-buttons.tsx";
import { downloadDiagramPng } from "../diagrams/diagram-export.ts";
import { useLinkOpener } from "../use-link-opener.ts";
import { ChatImage } from "./chat-image.tsx";
import { CopyImageButton } from "./copy-image-button.tsx";
import { RevealButton } from "./image-actions.tsx";
import { largestZoom, zoomLabel } from "./lightbox-zoom.ts";
import { useLightboxView } from "./use-lightbox-view.ts";
import type { Size } from "./use-lightbox-view.ts";
import "./image-lightbox.css";

export interface ImageLightboxProps {
  /** "mermaid": `source` is the text of a diagram. */
  kind: "image" | "mermaid";
  title: string;
  chatId: string;
  source: string;
  alt?: string | undefined;
  filePath?: string | undefined;
  externalUrl?: string | undefined;
  onOpenCanvas?: (() => void) | undefined;
  onClose: () => void;
}

/** A picture or diagram over the whole page. */
export function ImageLightbox(props: ImageLightboxProps) {
  const { kind, title, chatId, source, alt = title, filePath, externalUrl } = props;
  const { onOpenCanvas, onClose } = props;
  const { t } = useTranslation();
  const { store } = useWorkspace();
  const open = useLinkOpener(chatId);
  const titleId = useId();
  const place = useRef<HTMLDivElement>(null);
  const isDiagram = kind === "mermaid";
  const diagram = useDiagram(isDiagram ? source : "", useDiagramColours());
  const [natural, setNatural] = useState<Size>();
  const [pixels, setPixels] = useState("");

  const size = isDiagram ? diagram : natural;
  const lightbox = useLightboxView({ size, isDiagram, onClose });
  const { view, isFitted } = lightbox;
  const measure = (image: HTMLImageElement) => {
    const ratio = window.devicePixelRatio || 1;
    const { naturalWidth: width, naturalHeight: height } = image;
    setNatural({ width: width / ratio, height: height / ratio });
    setPixels(`${width} × ${height}`);
  };
  const download = () =>
    void downloadDiagramPng(source, title).catch((error: unknown) =>
      store.notices.notifyError(error),
    );

  return (
    <Dialog
      labelledBy={titleId}
      className="image-lightbox"
      overlayClassName="image-lightbox-overlay"
      onClose={onClose}
    >
      <header className="image-lightbox-bar">
        <h2 id={titleId}>{title}</h2>
        <div className="image-lightbox-zoom">
          <IconButton
            icon="minus"
            label={t("canvas.zoomOut")}
            disabled={!lightbox.canShrink}
            onClick={lightbox.smaller}
          />
          <button
            type="button"
            className="chip-button"
            data-tooltip={
              isDiagram
                ? t("canvas.zoomReset")
                : [t("media.actualPixels"), pixels].filter(Boolean).join(" · ")
            }
            onClick={isDiagram ? lightbox.fitAgain : lightbox.actualSize}
          >
            {zoomLabel(view.zoom)}
          </button>
          <IconButton
            icon="plus"
            label={t("canvas.zoomIn")}
            disabled={view.zoom >= largestZoom}
            onClick={lightbox.larger}
          />
          <IconButton
            icon="expand"
            label={t("canvas.zoomFit")}
            disabled={isFitted}
            onClick={lightbox.fitAgain}
          />
        </div>
        {isDiagram ? (
          <>
            <DiagramCopyButtons source={source} />
            <IconButton icon="download" label={t("turn.downloadImage")} onClick={download} />
          </>
        ) : (
          <CopyImageButton
            chatId={chatId}
            getAddress={() => place.current?.querySelector("img")?.src || source}
          />
        )}
        {externalUrl && (
          <IconButton
            icon="globe"
            label={t("canvas.openBrowser")}
            onClick={() => open(externalUrl)}
          />
        )}
        {onOpenCanvas && (
          <ArtifactOpenButton
            label={t("canvas.openInCanvas")}
            onClick={() => {
              onClose();
              onOpenCanvas();
            }}
          />
        )}
        {filePath !== undefined && <RevealButton chatId={chatId} path={filePath} />}
        <IconButton icon="x" label={t("common.close")} data-autofocus="" onClick={onClose} />
      </header>
      {/* oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- moved and enlarged by keys */}
      <div
        ref={lightbox.stage}
        className="image-lightbox-stage"
        // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- moved and enlarged by keys
        tabIndex={0}
        {...lightbox.pointer}
      >
        <div
          ref={place}
          className="image-lightbox-canvas"
          style={
            size && {
              width: (size.width * view.zoom) / 100,
              height: (size.height * view.zoom) / 100,
              translate: `${view.x}px ${view.y}px`,
            }
          }
        >
          {isDiagram ? (
            diagram && <img src={diagram.dataUrl} alt={diagram.words} draggable={false} />
          ) : (
            <ChatImage {...{ chatId, source, alt }} isAsked onLoad={measure} />
          )}
        </div>
      </div>
    </Dialog>
  );
}
