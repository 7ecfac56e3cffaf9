import type { CanvasItem } from "../facts/artifacts/canvas-item.ts";
import { revealLabel } from "../facts/paths/reveal-label.ts";
import { EmptyState } from "../kit/page-pieces.tsx";
import { useTranslation } from "../store/language.tsx";
import { useWorkspace } from "../store/workspace-context.tsx";

/** What can't be shown here has a name, and opens elsewhere. */
export function NamedItem({ item }: { item: CanvasItem }) {
  const { store, snapshot } = useWorkspace();
  const { t } = useTranslation();
  const { title, url, filePath, error } = item;
  const chatId = item.chatId ?? snapshot.selected ?? "";
  const reveal = store.api?.chats?.reveal;
  const open =
    (url && (() => store.browser.openBrowserTab(url))) ||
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
