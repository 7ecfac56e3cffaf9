import { useState } from "react";
import type { ReactNode } from "react";
import { useTranslation } from "../../store/language.tsx";
import { ImageLightbox } from "../images/image-lightbox.tsx";
import { DiagramView } from "./diagram-view.tsx";

interface DiagramBlockProps {
  source: string;
  chatId: string;
  /** The source as code, for where it can't be drawn. */
  fallback: ReactNode;
  isGrowing: boolean;
  onLoad: (() => void) | undefined;
  onOpenCanvas: (() => void) | undefined;
}

/** A diagram in an answer. A click shows it over the whole page. */
export function DiagramBlock(props: DiagramBlockProps) {
  const { source, chatId, fallback, isGrowing, onLoad, onOpenCanvas } = props;
  const { t } = useTranslation();
  const [isLarge, setLarge] = useState(false);
  return (
    <>
      <DiagramView
        source={source}
        fallback={fallback}
        isGrowing={isGrowing}
        onLoad={onLoad}
        onClick={() => setLarge(true)}
      />
      {isLarge && (
        <ImageLightbox
          kind="mermaid"
          title={t("turn.diagram")}
          chatId={chatId}
          source={source}
          onOpenCanvas={onOpenCanvas}
          onClose={() => setLarge(false)}
        />
      )}
    </>
  );
}
