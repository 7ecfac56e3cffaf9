import type { TurnRecord } from "@zundra/protocol/records/turn";
import { type ComponentType, createContext, type RefObject, useContext } from "react";

/** What the conversation with an assistant is drawn with. Only who has assistants loads it. */
interface AssistantThread {
  /** Beside it one sees what the assistant is. */
  isInfoOpen: boolean;

  AssistantHeaderContact: ComponentType;
  AssistantToolbarActions: ComponentType;
  AssistantSearchBar: ComponentType;
  AssistantPinnedBar: ComponentType;
  AssistantBriefings: ComponentType;
  AssistantInfoDrawer: ComponentType;

  AssistantThreadIntro: ComponentType;
  AssistantTurn: ComponentType<{
    turn: TurnRecord;
    isLast: boolean;
    /** When the turn before it began. */
    earlier: string | undefined;
  }>;
  AssistantActionCard: ComponentType<{ botId: string; actionId: string }>;
  AssistantQueuedMessages: ComponentType;
  AssistantSelectionQuotePill: ComponentType<{ containerRef: RefObject<HTMLElement | null> }>;

  AssistantEntitlementBanner: ComponentType;
  AssistantReplyBanner: ComponentType;
  AssistantComposerTools: ComponentType;
}

export const AssistantThreadContext = createContext<AssistantThread | null>(null);

/** Null while any other chat is open. */
export const useAssistantThread = (): AssistantThread | null => useContext(AssistantThreadContext);
