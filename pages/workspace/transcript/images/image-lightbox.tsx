import { createPortal } from "react-dom";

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
export function ImageLightbox({ title, onClose }: ImageLightboxProps) {
  return createPortal(
    <button type="button" onClick={onClose}>
      {title}
    </button>,
    document.body,
  );
}
