import { join } from "node:path";
import { readOrBeginAnew } from "@zundra/system/damaged-file";
import { draftOperations } from "../page-api/draft-operations.ts";
import { WindowDrafts, type WindowDraftsOptions } from "../page-api/window-drafts.ts";
import type { ProgramLife } from "../program-life.ts";
import { DraftStore } from "../workbench/chats/drafts/draft-store.ts";
import type { Desktop } from "./desktop.ts";

export interface DraftsStart extends Pick<WindowDraftsOptions, "restoreAttachments" | "isGiven"> {
  home: string;
  life: ProgramLife;
  /** The user id of the account that is signed in. */
  account: () => string | undefined;
  desktop: Desktop;
  onProblem: (error: unknown) => void;
}

/** Makes what keeps the drafts of every window. */
export function openDrafts(options: DraftsStart) {
  const { home, life, account, desktop, restoreAttachments, isGiven, onProblem } = options;
  const { windows, maker } = desktop;
  const path = join(home, "drafts.json");
  const store = readOrBeginAnew(path, onProblem, () => new DraftStore(home));
  const drafts = new WindowDrafts({
    store,
    account,
    windows,
    createWindow: (request) => maker.createWindow(request),
    restoreAttachments,
    isGiven,
    isQuitting: () => life.quitting,
  });
  life.onQuitBegun(() => drafts.flush());
  return { store, drafts, operations: [draftOperations(drafts)] };
}
