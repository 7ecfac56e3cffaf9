import { DiagramView } from "../../content/diagrams/diagram-view.tsx";
import { ChatImage } from "../../content/images/chat-image.tsx";
import { useTranslation } from "../../store/language.tsx";
import { useWorkspace } from "../../store/workspace-context.tsx";
import type { CanvasBodyProps } from "../canvas-body-props.ts";
import { CodeView } from "./code-view.tsx";
import { ZoomStage } from "./zoom-stage.tsx";

const failureText = (message: string) => (
  <output className="canvas-empty-state is-error">{message}</output>
);

export function ImageStage({ item }: CanvasBodyProps) {
  const { store } = useWorkspace();
  const { title, subtitle, dataUrl, filePath, content, imageReadId, chatId = "", modified } = item;
  return (
    <ZoomStage className="canvas-image-stage" label={title}>
      <ChatImage
        // Another version of the file is another picture.
        key={item.revision ?? item.id}
        chatId={chatId}
        source={dataUrl ?? filePath ?? content ?? ""}
        imageReadId={imageReadId}
        modified={modified}
        alt={title}
        title={subtitle ?? title}
        isAsked
        onLoad={() => store.canvas.markCanvasViewed(item)}
        fallback={failureText}
      />
    </ZoomStage>
  );
}

export function DiagramStage({ item: { content = "" } }: CanvasBodyProps) {
  const { t } = useTranslation();
  const label = t("turn.diagram");
  return (
    <ZoomStage className="canvas-mermaid-wrap" label={label}>
      <DiagramView
        source={content}
        fallback={<CodeView content={content} label={label} language="mermaid" />}
      />
    </ZoomStage>
  );
}
