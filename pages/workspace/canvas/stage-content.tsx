import { EmptyState } from "../kit/page-pieces.tsx";
import { revealLabel } from "../paths/reveal-label.ts";
import type { LineRange } from "../paths/tool-paths.ts";
import { useTranslation } from "../store/language.tsx";
import { useWorkspace } from "../store/workspace-context.tsx";
import { DiagramView } from "../transcript/diagrams/diagram-view.tsx";
import { ChatImage } from "../transcript/images/chat-image.tsx";
import { Markdown } from "../transcript/markdown/markdown.tsx";
import { LocalMediaPlayer } from "../transcript/media/media-player.tsx";
import { CanvasFrame } from "./canvas-frame.tsx";
import type { CanvasItem } from "./canvas-item.ts";
import type { CanvasViewMode } from "./canvas-items.ts";
import { CodeView } from "./code-view.tsx";
import { DiffView } from "./diff-view.tsx";
import { SideQuestionView } from "./side-question-view.tsx";

interface StageContentProps {
  item: CanvasItem;
  /** Nothing when it can only be named. */
  mode: CanvasViewMode | undefined;
  onSelectRange: (range?: LineRange, text?: string) => void;
}

/** The shown item, as far as it can be shown. */
export function StageContent({ item, mode, onSelectRange }: StageContentProps) {
  const { t } = useTranslation();
  const { content = "", diff, filePath, language, lineRange, title, error } = item;
  if (item.loading && !content) {
    return <output className="stage-note">{t("canvas.loading")}</output>;
  }
  if (!mode) return <NamedItem item={item} />;
  return (
    <>
      {error && <output className="stage-note">{error}</output>}
      {item.truncated && mode !== "diff" && (
        <output className="stage-note">{t("local.canvas.beginning")}</output>
      )}
      {mode === "diff" && <DiffView diff={diff ?? content} path={filePath} label={title} />}
      {mode === "code" && (
        <CodeView
          content={content}
          label={title}
          language={language || filePath}
          // What an agent has read begins where it began to read.
          {...(item.history === "read" ? { startLine: lineRange?.start } : { lineRange })}
          onSelectRange={onSelectRange}
        />
      )}
      {mode === "preview" && <Preview item={item} />}
    </>
  );
}

function Preview({ item }: { item: CanvasItem }) {
  const { store } = useWorkspace();
  const { id, kind, content = "", previewContent, chatId = "", filePath, title } = item;
  switch (kind) {
    case "side-question":
      return <SideQuestionView questionId={item.sideQuestionId} tabId={id} />;
    case "markdown":
      return (
        <div className="canvas-markdown-paper">
          <Markdown text={content} chatId={chatId} />
        </div>
      );
    case "mermaid":
      return (
        <div className="canvas-picture">
          <DiagramView source={content} />
        </div>
      );
    case "html":
    case "svg":
      return (
        <CanvasFrame
          kind={kind}
          source={previewContent ?? content}
          viewport="desktop"
          zoom={100}
          reloadKey={0}
          fragment={item.previewFragment}
          item={item}
          onNavigate={(href) => void store.canvas.openCanvasHtmlLink(item, href)}
        />
      );
    case "audio":
    case "video":
      return (
        <div className="canvas-picture">
          <LocalMediaPlayer
            chatId={chatId}
            path={filePath ?? ""}
            dataUrl={item.dataUrl}
            kind={kind}
            label={title}
            inCanvas
          />
        </div>
      );
    default:
      return (
        <div className="canvas-picture">
          <ChatImage
            chatId={chatId}
            source={item.dataUrl ?? filePath ?? content}
            imageReadId={item.imageReadId}
            alt={title}
            isAsked
          />
        </div>
      );
  }
}

/** What can't be shown here has a name, and opens elsewhere. */
function NamedItem({ item }: { item: CanvasItem }) {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const { title, url, filePath, error } = item;
  const chatId = item.chatId ?? snapshot.selected ?? "";
  const reveal = store.api?.chats?.reveal;
  const open =
    (url && (() => store.canvas.openBrowserTab(url))) ||
    (filePath && reveal && (() => void reveal(chatId, filePath).catch(store.notices.notifyError)));
  return (
    <EmptyState
      title={title}
      className="canvas-named"
      action={
        open && (
          <button type="button" className="button" onClick={open}>
            {url ? t("canvas.openBrowser") : revealLabel(t)}
          </button>
        )
      }
    >
      {error ?? url ?? filePath}
    </EmptyState>
  );
}
