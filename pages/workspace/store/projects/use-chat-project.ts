import { useState } from "react";
import { keepUnchanged } from "../keep-unchanged.ts";
import type { WorkspaceSnapshot } from "../snapshot.ts";
import { useWorkspaceValue } from "../workspace-context.tsx";
import { chatProjectContext, type ChatProjectContext } from "./chat-project-context.ts";

function selectContext() {
  let known: ChatProjectContext | undefined;
  return (snapshot: WorkspaceSnapshot) =>
    (known = keepUnchanged(known, chatProjectContext(snapshot)));
}

/** The same for a component, which is drawn again only when the chat works elsewhere. */
export const useChatProject = (): ChatProjectContext | undefined =>
  useWorkspaceValue(useState(selectContext)[0]);
