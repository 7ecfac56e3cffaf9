import type { DraftSnapshot } from "@zundra/protocol/records/drafts";
import { isRecord } from "@zundra/protocol/values";
import { isUuid } from "../../uuid.ts";
import { validateDraftSnapshot } from "./draft-snapshot.ts";

/** The drafts of one window, under the account that it was signed in to. */
export interface SavedWindow {
  /** SHA-256 of the account's user id. */
  account: string;
  snapshot: DraftSnapshot;
  updatedAt: string;
}

export interface DraftDocument {
  version: 1;
  /** By the id under which the window saves its drafts. */
  windows: Record<string, SavedWindow>;
}

export function validateDraftDocument(value: unknown): DraftDocument {
  if (!isRecord(value) || value.version !== 1 || !isRecord(value.windows)) {
    throw new Error("Unsupported draft format. The original file was preserved.");
  }
  refuseOthers(value, ["version", "windows"], "Unknown draft database fields.");
  const windows = Object.entries(value.windows).map(([owner, saved]) => {
    if (!isUuid(owner)) throw invalidWindow();
    return [owner, validateWindow(saved)] as const;
  });
  return { version: 1, windows: Object.fromEntries(windows) };
}

function validateWindow(value: unknown): SavedWindow {
  if (!isRecord(value)) throw invalidWindow();
  const { account, snapshot, updatedAt } = value;
  if (typeof account !== "string" || !/^[0-9a-f]{64}$/.test(account)) throw invalidWindow();
  if (typeof updatedAt !== "string") throw invalidWindow();
  refuseOthers(value, ["account", "snapshot", "updatedAt"], "Unknown draft window fields.");
  return { account, snapshot: validateDraftSnapshot(snapshot), updatedAt };
}

function invalidWindow(): Error {
  return new Error("Invalid saved draft window.");
}

/** A field that we don't know was written by a newer version, which would miss it. */
function refuseOthers(value: object, known: readonly string[], message: string): void {
  if (Object.keys(value).some((key) => !known.includes(key))) throw new Error(message);
}
