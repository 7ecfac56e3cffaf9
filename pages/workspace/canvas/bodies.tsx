import type { ComponentType } from "react";
import { useWorkspace } from "../store/workspace-context.tsx";
import { LocalMediaPlayer } from "../content/media/media-player.tsx";
import { CanvasFrame } from "./views/canvas-frame.tsx";
import { injectChartViewType } from "./views/chart-view-type.ts";
import type { ArtifactKind } from "../facts/artifacts/canvas-item.ts";
import { CanvasDirectoryView } from "./views/directory-view.tsx";
import { lateView } from "../kit/late-view.tsx";
import { NamedItem } from "./named-item.tsx";
import { usePanelTools } from "./panel-tools.ts";
import { DiagramStage, ImageStage } from "./views/picture-stages.tsx";
import { ProjectPreviewView } from "./project/project-view.tsx";
import { SideQuestionView } from "./side-question/side-question-view.tsx";
import { MarkdownPaper } from "./views/markdown-paper.tsx";
import { CanvasWebView } from "./web/web-view.tsx";
import type { CanvasBodyProps } from "./canvas-body-props.ts";

const TableView = lateView(async () => (await import("./views/table-view.tsx")).TableView);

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
  mermaid: DiagramStage,
  markdown: ({ item }) => <MarkdownPaper content={item.content ?? ""} chatId={item.chatId ?? ""} />,
  xlsx: lateView(async () => (await import("./views/spreadsheet-view.tsx")).SpreadsheetView),
  docx: lateView(async () => (await import("./views/document-view.tsx")).DocumentView),
  pptx: lateView(async () => (await import("./views/slide-deck-view.tsx")).SlideDeckView),
  pdf: lateView(async () => (await import("./views/pdf-frame.tsx")).PdfFrame),
  csv: TableView,
  json: TableView,
  audio: MediaBody,
  video: MediaBody,
  image: ImageStage,
  diff: NamedItem,
  code: NamedItem,
};

function PageBody({ item }: CanvasBodyProps) {
  const { store } = useWorkspace();
  const { view, reloadKey } = usePanelTools();
  const { kind, content = "", previewContent, chartType } = item;
  const isPage = kind !== "svg";
  const source = (isPage && previewContent) || content;
  return (
    <CanvasFrame
      kind={isPage ? "html" : "svg"}
      source={injectChartViewType(source, chartType)}
      viewport="desktop"
      zoom={view.zoom}
      reloadKey={reloadKey}
      fragment={item.previewFragment}
      item={item}
      onNavigate={(href) => void store.canvas.openCanvasHtmlLink(item, href)}
    />
  );
}

function MediaBody({ item }: CanvasBodyProps) {
  const { kind, chatId = "", filePath = "", dataUrl, title } = item;
  return (
    <div className="canvas-media-stage">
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
