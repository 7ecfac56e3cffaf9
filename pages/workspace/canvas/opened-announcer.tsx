import { useEffect, useRef, useState } from "react";
import { useTranslation } from "../store/language.tsx";
import { useWorkspaceValue } from "../store/workspace-context.tsx";

/** Time enough to say it, in milliseconds. */
const rest = 5000;

/** Tells those who hear the page what has opened beside the chat while they are elsewhere. */
export function OpenedAnnouncer() {
  const { t } = useTranslation();
  const item = useWorkspaceValue(({ canvasOpen, canvasItem }) => (canvasOpen ? canvasItem : null));
  const id = item?.id;
  const title = item?.title ?? "";
  const known = useRef(id);
  const [name, setName] = useState("");
  useEffect(() => {
    if (known.current === id) return;
    known.current = id;
    const isThere = document.activeElement?.closest(".canvas-panel") != null;
    setName(isThere ? "" : title);
  }, [id, title]);
  useEffect(() => {
    if (!name) return undefined;
    const ending = setTimeout(() => setName(""), rest);
    return () => clearTimeout(ending);
  }, [name]);
  return (
    <div className="visually-hidden" aria-live="polite">
      {name && t("local.canvas.opened", { name })}
    </div>
  );
}
