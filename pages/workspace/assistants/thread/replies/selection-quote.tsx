import type { ReplyTarget } from "@zundra/protocol/records/turn";
import { useCallback, useEffect, useState } from "react";
import type { RefObject } from "react";
import { createPortal } from "react-dom";
import { Icon } from "../../../kit/icons/icon.tsx";
import { useTranslation } from "../../../store/language.tsx";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import { useThreadActions } from "../conversation-context.ts";
import { assistantQuote } from "../messages/message-texts.ts";
import { useThreadName } from "../use-thread-name.ts";

interface Selected {
  text: string;
  turnId: string;
  role: ReplyTarget["role"];
  x: number;
  y: number;
}

/** Fewer characters are rarely meant. */
const shortest = 3;
/** Pixels: to the sides of the window, above the selection, and to the upper edge. */
const room = { side: 80, above: 10, top: 52 };

/** What is selected in a message of the conversation. */
function selectionIn(box: HTMLElement): Selected | undefined {
  const selection = getSelection();
  const text = selection?.toString().trim() ?? "";
  const { anchorNode } = selection ?? {};
  if (!selection || selection.rangeCount === 0 || text.length < shortest) return undefined;
  const anchor = anchorNode instanceof Element ? anchorNode : anchorNode?.parentElement;
  const row = anchor?.closest<HTMLElement>("[data-im-turn-id]");
  const { left, top, width, height } = selection.getRangeAt(0).getBoundingClientRect();
  if (!row || !box.contains(row) || (width === 0 && height === 0)) return undefined;
  const { imTurnId: turnId = "", imRole } = row.dataset;
  return {
    text,
    turnId,
    role: imRole === "user" ? "user" : "assistant",
    x: Math.max(room.side, Math.min(left + width / 2, innerWidth - room.side)),
    y: Math.max(room.top, top - room.above),
  };
}

/** Above what is selected in the conversation: answers just that. */
export function AssistantSelectionQuotePill({
  containerRef,
}: {
  containerRef: RefObject<HTMLElement | null>;
}) {
  const { t } = useTranslation();
  const { snapshot } = useWorkspace();
  const assistantName = useThreadName();
  const { startQuoteReply } = useThreadActions();
  const [selected, setSelected] = useState<Selected>();

  const look = useCallback(
    () => setSelected(containerRef.current ? selectionIn(containerRef.current) : undefined),
    [containerRef],
  );
  useEffect(() => {
    const box = containerRef.current;
    const lookSoon = () => requestAnimationFrame(look);
    const hide = () => setSelected(undefined);
    document.addEventListener("selectionchange", look);
    window.addEventListener("mouseup", lookSoon);
    box?.addEventListener("scroll", hide, { passive: true });
    return () => {
      document.removeEventListener("selectionchange", look);
      window.removeEventListener("mouseup", lookSoon);
      box?.removeEventListener("scroll", hide);
    };
  }, [containerRef, look]);

  const turn = selected && snapshot.chat?.turns.find(({ id }) => id === selected.turnId);
  if (!selected || !turn) return null;
  const { role, text, x, y } = selected;
  const quote = () => {
    const author = role === "user" ? t("assistants.im.you") : assistantName;
    startQuoteReply(assistantQuote(turn, role, author, text));
    getSelection()?.removeAllRanges();
    setSelected(undefined);
  };
  return createPortal(
    <button
      type="button"
      className="im-selection-quote button"
      style={{ left: x, top: y }}
      onMouseDown={(event) => event.preventDefault()}
      onClick={quote}
    >
      <Icon name="reply" />
      {t("assistants.im.quoteSelection")}
    </button>,
    document.body,
  );
}
