import { useEffect, useRef } from "react";
import { announce } from "../kit/announce.ts";
import { useTranslation } from "../store/language.tsx";
import { useWorkspaceValue } from "../store/workspace-context.tsx";

/** Tells those who hear the page what has opened beside the chat while they are elsewhere. */
export function OpenedAnnouncer(): null {
  const { t } = useTranslation();
  const item = useWorkspaceValue(({ canvasOpen, canvasItem }) => (canvasOpen ? canvasItem : null));
  const id = item?.id;
  const name = item?.title;
  const known = useRef(id);
  useEffect(() => {
    if (known.current === id) return;
    known.current = id;
    const isThere = document.activeElement?.closest(".canvas-panel") != null;
    if (name && !isThere) announce(t("local.canvas.opened", { name }));
  }, [id, name, t]);
  return null;
}
