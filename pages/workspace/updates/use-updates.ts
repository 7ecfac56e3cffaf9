import type { AppUpdateStatus, UiUpdateStatus } from "@zundra/protocol/records/updates";
import { useEffect, useState } from "react";
import { isAnyChatActive } from "../store/chat-list/active-chats.ts";
import type { WorkspaceSnapshot } from "../store/snapshot.ts";
import { useWorkspace, useWorkspaceValue } from "../store/workspace-context.tsx";

export interface Updates {
  /** Newer pages for this program; nothing where none can come. */
  pages: UiUpdateStatus | undefined;
  /** Newer versions of the program; nothing where it can't update itself. */
  program: AppUpdateStatus | undefined;
  /** Why this build of the program can't, where the system could. */
  whyNoProgram: string | undefined;
  /** Something is at work, or half written, that an update would disturb. */
  isBlocked: boolean;
  /** Takes an answer that didn't come as an event. */
  setPages: (status: UiUpdateStatus) => void;
  setProgram: (status: AppUpdateStatus) => void;
}

const noPages: UiUpdateStatus = { prepared: null, blocked: false, available: false };
const noProgram: AppUpdateStatus = { phase: "unavailable", blocked: false };

const isAtWork = ({ busy, draft, attachments, requests, chats }: WorkspaceSnapshot): boolean =>
  busy ||
  draft.trim() !== "" ||
  attachments.length > 0 ||
  requests.length > 0 ||
  isAnyChatActive(chats);

/** What can be updated, and whether it may be now. Follows the main process. */
export function useUpdates(): Updates {
  const { store } = useWorkspace();
  const { uiUpdates, appUpdates } = store.api ?? {};
  const [pages, setPages] = useState(noPages);
  const [program, setProgram] = useState(noProgram);
  const isBusy = useWorkspaceValue(isAtWork);

  useEffect(() => {
    let isGone = false;
    uiUpdates?.status?.().then(
      (status) => !isGone && setPages(status),
      () => !isGone && setPages({ ...noPages, error: "verification" }),
    );
    appUpdates?.status?.().then(
      (status) => !isGone && setProgram(status),
      () => !isGone && setProgram({ phase: "failed", blocked: false }),
    );
    const ends = [uiUpdates?.onChange?.(setPages), appUpdates?.onChange?.(setProgram)];
    return () => {
      isGone = true;
      for (const end of ends) end?.();
    };
  }, [uiUpdates, appUpdates]);

  return {
    pages: pages.available ? pages : undefined,
    program: program.phase === "unavailable" ? undefined : program,
    whyNoProgram: program.phase === "unavailable" ? program.message : undefined,
    isBlocked: isBusy || pages.blocked || program.blocked,
    setPages,
    setProgram,
  };
}
