import { isChatActive } from "@zundra/protocol/chat-list";
import type { ChatRecord } from "@zundra/protocol/records/chat";
import { createContext, useContext, useMemo } from "react";
import type { ButtonHTMLAttributes } from "react";

/** What turns need to know of their chat. It stays the same object while an answer streams in. */
export interface ChatFacts {
  id: string;
  cwd: string | undefined;
  agent: string | undefined;
  model: string | undefined;
  effort: string | undefined;
  /** A turn runs, or waits for the user. */
  isBusy: boolean;
  isWaiting: boolean;
  /** The agent lays plans before it works. */
  isPlanning: boolean;
  /** The agent has a conversation that can be continued elsewhere. */
  hasThread: boolean;
  /** Its files lie on a device that is away: says when turns can be repeated and taken back. */
  lockTip: string | undefined;
  /** Somebody else's, to look at: nothing of it can be changed. */
  isReadOnly: boolean;
}

const noChat: ChatFacts = {
  id: "",
  cwd: undefined,
  agent: undefined,
  model: undefined,
  effort: undefined,
  isBusy: false,
  isWaiting: false,
  isPlanning: false,
  hasThread: false,
  lockTip: undefined,
  isReadOnly: false,
};

export const ChatFactsContext = createContext<ChatFacts>(noChat);

export const useChatFacts = (): ChatFacts => useContext(ChatFactsContext);

interface ChatSurroundings {
  lockTip: string | undefined;
  isReadOnly: boolean;
}

export function useFactsOf(
  chat: ChatRecord | null,
  { lockTip, isReadOnly }: ChatSurroundings,
): ChatFacts {
  const { id = "", cwd, agent, model, effort } = chat ?? {};
  const isBusy = chat !== null && isChatActive(chat);
  const isWaiting = chat?.status === "waiting";
  const isPlanning = chat?.executionMode === "plan";
  const hasThread = Boolean(chat?.threadId);
  return useMemo(
    () => ({
      id,
      cwd,
      agent,
      model,
      effort,
      isBusy,
      isWaiting,
      isPlanning,
      hasThread,
      lockTip,
      isReadOnly,
    }),
    [id, cwd, agent, model, effort, isBusy, isWaiting, isPlanning, hasThread, lockTip, isReadOnly],
  );
}

type ButtonAttributes = Pick<
  ButtonHTMLAttributes<HTMLButtonElement>,
  "className" | "aria-disabled" | "onClick"
> & { "data-tooltip"?: string | undefined };

/** Of a button that needs the files of the chat: while their device is away it says so, and does nothing. */
export const unlessLocked = (
  { lockTip }: ChatFacts,
  attributes: ButtonAttributes & { onClick: () => void },
): ButtonAttributes =>
  lockTip === undefined
    ? attributes
    : {
        className: `${attributes.className ?? ""} is-offline-locked`.trimStart(),
        "aria-disabled": true,
        "data-tooltip": lockTip,
      };
