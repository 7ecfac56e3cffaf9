import { createContext, useContext } from "react";
import type * as parts from "../../assistants/thread/parts.ts";

/** What the conversation with an assistant is drawn with. Only who has assistants loads it. */
type AssistantThread = typeof parts & {
  /** Beside it one sees what the assistant is. */
  isInfoOpen: boolean;
};

export const AssistantThreadContext = createContext<AssistantThread | null>(null);

/** Null while any other chat is open. */
export const useAssistantThread = (): AssistantThread | null => useContext(AssistantThreadContext);
