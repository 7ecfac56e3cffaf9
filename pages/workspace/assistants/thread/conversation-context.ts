import type { ReplyTarget } from "@zundra/protocol/records/turn";
import { createContext, useContext } from "react";
import type { Context } from "react";
import type { LiveStatus } from "./live-status.ts";
import type { ThreadSearch } from "./search/use-thread-search.ts";
import type { Remembering } from "./use-remembering.ts";

/** They stay the same objects: no message is drawn again for them. */
interface ThreadActions {
  jumpToTurn: (turnId: string) => void;
  /** The next message answers it. */
  startQuoteReply: (quote: ReplyTarget) => void;
}

/** What the parts around and in an assistant's conversation share. */
interface AssistantConversation extends ThreadSearch {
  infoOpen: boolean;
  setInfoOpen: (isOpen: boolean) => void;
  /** The turn to which one has just jumped. */
  highlightedTurnId: string | undefined;
  liveStatus: LiveStatus | undefined;
}

const within =
  <Value>(context: Context<Value | undefined>) =>
  () => {
    const value = useContext(context);
    if (!value) throw new Error("AssistantConversationProvider is missing");
    return value;
  };

export const ThreadActionsContext = createContext<ThreadActions | undefined>(undefined);
export const useThreadActions = within(ThreadActionsContext);

export const RememberingContext = createContext<Remembering | undefined>(undefined);
export const useRemembered = within(RememberingContext);

export const ConversationContext = createContext<AssistantConversation | undefined>(undefined);
export const useAssistantConversation = within(ConversationContext);
