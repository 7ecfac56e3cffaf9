import type { ComponentType } from "react";
import { useWorkspace } from "../store/workspace-context.tsx";
import { DiagramView } from "../transcript/diagrams/diagram-view.tsx";
import { ChatImage } from "../transcript/images/chat-image.tsx";
import { Markdown } from "../transcript/markdown/markdown.tsx";
import { LocalMediaPlayer } from "../transcript/media/media-player.tsx";
import type { ArtifactGroup } from "./artifact-groups.ts";
import { CanvasFrame } from "./canvas-frame.tsx";
import type { ArtifactKind, CanvasItem } from "./canvas-item.ts";
import type { CanvasViewMode } from "./canvas-items.ts";
import { CanvasDirectoryView } from "./directory-view.tsx";
import { lateView } from "./late-view.tsx";
import { NamedItem } from "./named-item.tsx";
import { ProjectPreviewView } from "./project-view.tsx";
import { SideQuestionView } from "./side-question-view.tsx";
import { CanvasWebView } from "./web-view.tsx";

export interface CanvasBodyProps {
  item: CanvasItem;
  mode: CanvasViewMode;
  /** What belongs together with the item, if anything does. */
  group?: ArtifactGroup | undefined;
}

/** How each kind shows itself. What is large comes as a `lateView`. */
export const canvasBodies: Readonly<Record<ArtifactKind, ComponentType<CanvasBodyProps>>> = {
  "side-question": ({ item }) => (
    <SideQuestionView questionId={item.sideQuestionId} tabId={item.id} />
  ),
  project: ProjectPreviewView,
  directory: CanvasDirectoryView,
  web: CanvasWebView,
  schedule: lateView(
    async () => (await import("../schedules/schedule-sidebar.tsx")).ScheduleSidebar,
  ),
  html: PageBody,
  svg: PageBody,
  mermaid: ({ item }) => (
    <div className="canvas-picture">
      <DiagramView source={item.content ?? ""} />
    </div>
  ),
  markdown: ({ item }) => (
    <div className="canvas-markdown-paper">
      <Markdown text={item.content ?? ""} chatId={item.chatId ?? ""} />
    </div>
  ),
  xlsx: NamedItem,
  docx: NamedItem,
  pptx: NamedItem,
  pdf: NamedItem,
  csv: NamedItem,
  json: NamedItem,
  audio: MediaBody,
  video: MediaBody,
  image: ({ item }) => (
    <div className="canvas-picture">
      <ChatImage
        chatId={item.chatId ?? ""}
        source={item.dataUrl ?? item.filePath ?? item.content ?? ""}
        imageReadId={item.imageReadId}
        alt={item.title}
        isAsked
      />
    </div>
  ),
  diff: NamedItem,
  code: NamedItem,
};

function PageBody({ item }: CanvasBodyProps) {
  const { store } = useWorkspace();
  const { kind, content = "", previewContent } = item;
  return (
    <CanvasFrame
      kind={kind === "svg" ? "svg" : "html"}
      source={previewContent ?? content}
      viewport="desktop"
      zoom={100}
      reloadKey={0}
      fragment={item.previewFragment}
      item={item}
      onNavigate={(href) => void store.canvas.openCanvasHtmlLink(item, href)}
    />
  );
}

function MediaBody({ item }: CanvasBodyProps) {
  const { kind, chatId = "", filePath = "", dataUrl, title } = item;
  return (
    <div className="canvas-picture">
      <LocalMediaPlayer
        chatId={chatId}
        path={filePath}
        dataUrl={dataUrl}
        kind={kind === "audio" ? "audio" : "video"}
        label={title}
        inCanvas
      />
    </div>
  );
}
