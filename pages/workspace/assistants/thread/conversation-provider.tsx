import type { ReplyTarget } from "@zundra/protocol/records/turn";
import { useCallback, useEffect, useMemo } from "react";
import type { ReactNode } from "react";
import { isAssistantChat } from "../../facts/models/models.ts";
import { AssistantThreadContext } from "../../kit/assistants/thread-context.ts";
import { focusPrompt } from "../../store/composer/focus-prompt.ts";
import { useWorkspace, useWorkspaceValue } from "../../store/workspace-context.tsx";
import {
  ConversationContext,
  RememberingContext,
  ThreadActionsContext,
} from "./conversation-context.ts";
import { assistantLiveStatus } from "./live-status.ts";
import * as parts from "./parts.ts";
import { useJump } from "./search/use-jump.ts";
import { useThreadSearch } from "./search/use-thread-search.ts";
import { useOfChat } from "./use-of-chat.ts";
import { useRemembering } from "./use-remembering.ts";
import "./around.css";

const closed = { isOpen: false };

/** The drawer with what the assistant is. It and the canvas have one place. */
function useInfo(chatId: string | undefined) {
  const { store } = useWorkspace();
  const [{ isOpen: infoOpen }, change] = useOfChat(chatId, closed);
  const setInfoOpen = useCallback(
    (isOpen: boolean) => {
      if (isOpen && store.getSnapshot().canvasOpen) store.canvas.closeCanvas();
      change({ isOpen });
    },
    [store, change],
  );
  useEffect(() => {
    const close = () => change(closed);
    window.addEventListener("zundra:canvas-opened", close);
    return () => window.removeEventListener("zundra:canvas-opened", close);
  }, [change]);
  return { infoOpen, setInfoOpen };
}

/** Around the whole workspace, so that toolbar, conversation and composer know of each other. */
export function AssistantConversationProvider({ children }: { children: ReactNode }) {
  const { store } = useWorkspace();
  const isAssistants = useWorkspaceValue(isAssistantChat);
  const chatId = useWorkspaceValue(({ selected, chat }) => selected ?? chat?.id);
  const liveStatus = useWorkspaceValue(({ chat }) => assistantLiveStatus(chat));
  const { highlightedTurnId, jumpToTurn } = useJump();
  const search = useThreadSearch(chatId, jumpToTurn);
  const remembering = useRemembering();
  const { infoOpen, setInfoOpen } = useInfo(chatId);
  const actions = useMemo(
    () => ({
      jumpToTurn,
      startQuoteReply: (quote: ReplyTarget) => {
        store.composer.setReplyTarget(quote);
        requestAnimationFrame(focusPrompt);
      },
    }),
    [store, jumpToTurn],
  );
  const conversation = useMemo(
    () => ({ ...search, infoOpen, setInfoOpen, highlightedTurnId, liveStatus }),
    [search, infoOpen, setInfoOpen, highlightedTurnId, liveStatus],
  );
  const thread = useMemo(
    () => (isAssistants ? { ...parts, isInfoOpen: infoOpen } : null),
    [isAssistants, infoOpen],
  );
  return (
    <AssistantThreadContext value={thread}>
      <ThreadActionsContext value={actions}>
        <RememberingContext value={remembering}>
          <ConversationContext value={conversation}>{children}</ConversationContext>
        </RememberingContext>
      </ThreadActionsContext>
    </AssistantThreadContext>
  );
}
