import { firstSnapshot } from "../../pages/workspace/store/first-snapshot.ts";
import { StoredSettings } from "../../pages/workspace/store/settings/stored-settings.ts";
import type { WorkspaceSnapshot } from "../../pages/workspace/store/snapshot.ts";

export type SnapshotChanges = Partial<Omit<WorkspaceSnapshot, "chat" | "settings">> & {
  chat?: object;
  settings?: object;
};

/** What a page shows to somebody who has a key. The page's `document` must be there. */
export function snapshotWith({ chat, settings, ...changes }: SnapshotChanges): WorkspaceSnapshot {
  const first = firstSnapshot(undefined, new StoredSettings());
  const open = chat && { id: "c", agent: "zundra", model: first.config.model, turns: [], ...chat };
  return {
    ...first,
    initialized: true,
    hasKey: true,
    settings: { ...first.settings, ...settings },
    ...(open && { chat: open as never, selected: "c" }),
    ...changes,
  };
}
