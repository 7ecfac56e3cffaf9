import { useState } from "react";
import type { ReactNode } from "react";
import { useCodeOpener } from "../code/use-code-canvas.ts";
import type { CodePlace } from "../code/use-code-canvas.ts";
import { ImageLightbox } from "../images/image-lightbox.tsx";
import { DiagramView } from "./diagram-view.tsx";

interface DiagramBlockProps {
  place: CodePlace;
  /** The source as code, for where it can't be drawn. */
  fallback: ReactNode;
  isGrowing: boolean;
  onLoad: (() => void) | undefined;
}

/** A diagram in an answer. A click shows it over the whole page. */
export function DiagramBlock({ place, fallback, isGrowing, onLoad }: DiagramBlockProps) {
  const [isLarge, setLarge] = useState(false);
  const openCanvas = useCodeOpener(place);
  const { code, chatId, title } = place;
  return (
    <>
      <DiagramView
        source={code.code}
        fallback={fallback}
        isGrowing={isGrowing}
        onLoad={onLoad}
        onClick={() => setLarge(true)}
      />
      {isLarge && (
        <ImageLightbox
          kind="mermaid"
          title={title}
          chatId={chatId}
          source={code.code}
          onOpenCanvas={openCanvas}
          onClose={() => setLarge(false)}
        />
      )}
    </>
  );
}
