import type { ContextCandidate } from "@zundra/protocol/records/files";
import { useCallback } from "react";
import type { WorkspaceApi } from "../../../store/workspace-api.ts";
import { useWorkspace } from "../../../store/workspace-context.tsx";
import { useAnswer } from "../use-answer.ts";

/** Milliseconds without a key before anybody looks. */
const typingPause = 100;

export interface MentionPlace {
  chatId: string | null;
  /** The folder in which the agent works. */
  cwd: string | null;
}

async function find(
  api: WorkspaceApi | undefined,
  { chatId, cwd }: MentionPlace,
  query: string,
): Promise<{ items: readonly ContextCandidate[]; partial: boolean }> {
  const { contextCandidates, files } = api?.chats ?? {};
  if (contextCandidates) {
    return contextCandidates({ query, ...(chatId && { chatId }), ...(cwd && { cwd }) });
  }
  const paths = cwd && files ? await files(cwd, query) : [];
  const items = paths.map((path): ContextCandidate => {
    const kind = path.endsWith("/") ? "folder" : "file";
    return { id: path, kind, label: path, path };
  });
  return { items, partial: false };
}

/** What the program finds for the mention that is being typed. */
export function useMentionCandidates({ chatId, cwd }: MentionPlace, query: string) {
  const { api } = useWorkspace().store;
  const ask = useCallback(() => find(api, { chatId, cwd }, query), [api, chatId, cwd, query]);
  return useAnswer(ask, typingPause);
}
