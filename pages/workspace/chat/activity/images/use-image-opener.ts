import { classifyImageSource } from "../../../facts/links/link-safety.ts";
import { useWorkspace } from "../../../store/workspace-context.tsx";

interface OpenedImage {
  chatId: string;
  turnId?: string | undefined;
  source: string;
  title: string;
}

/** Opens a picture beside the chat; nothing for one that may not be shown. */
export function useImageOpener(image: OpenedImage): (() => void) | undefined {
  const { canvas } = useWorkspace().store;
  const { chatId, turnId, source, title } = image;
  const target = classifyImageSource(source);
  if (target.kind === "blocked") return undefined;
  const { kind, value } = target;
  const turn = turnId === undefined ? {} : { turnId };
  return () =>
    void (kind === "file"
      ? canvas.openCanvasFile(chatId, value, { title, viewMode: "preview", ...turn })
      : canvas.openCanvas(
          { id: `image:${chatId}:${value}`, kind: "image", title, dataUrl: value, chatId },
          "preview",
        ));
}
