import { expect, test, vi } from "vitest";
import { openPageStore } from "../../../../tests/doubles/page-store.ts";

const files = [{ path: "a.txt", beforeHash: "1", diskHash: "2", afterHash: "3" }];

test("files that differ are shown where they are worked with, and go back with the user's choice", async () => {
  const { main, program, store } = await openPageStore();
  const { id } = program.chats.add({ title: "Tides" });
  await store.chatList.refreshList();
  await store.chats.selectChat(id);
  const review = vi.fn<(...args: unknown[]) => void>();
  main.answer({ "zundra:bridge-review": review });
  const tell = async (chatId: string) => {
    await main.tell("zundra:bridge-conflicts", { workspaceId: "ws_1", chatId, files });
    return store.getSnapshot().restoreConflict;
  };
  expect(await tell("other")).toBeNull();
  expect(await tell(id)).toMatchObject({ kind: "bridge", plan: { conflictCount: 1 } });

  expect(await store.turns.resolveRestoreConflict("cancel")).toBe(false);
  expect(review).not.toHaveBeenCalled();
  for (const [choice, side] of [
    ["smart", "local"],
    ["force", "cloud"],
  ] as const) {
    await tell(id);
    expect(await store.turns.resolveRestoreConflict(choice)).toBe(true);
    expect(review).toHaveBeenLastCalledWith(expect.any(String), "ws_1", files, side);
    expect(store.getSnapshot().restoreConflict).toBeNull();
  }
});

test("whoever keeps files here by rules that can't be used is told", async () => {
  const { main, store } = await openPageStore();
  const warning = { code: "sync_rules_not_used" };
  await main.tell("zundra:bridge-status-change", { workspaceId: "ws_1", warning });
  expect(store.getSnapshot().notice?.message).toBe("local.bridge.rulesNotUsed");
});

test.each([
  ["external_symlink_requires_selection", "local.bridge.linkLeadsOut"],
  ["mount_disconnected", "local.bridge.folderReplaced"],
  ["device_storage_full", "local.feedback.diskFull"],
  ["workspace_upload_failed", "bridge.syncFailed"],
])("why a folder doesn't keep in step is told: %s", async (error, text) => {
  const { main, store } = await openPageStore();
  await main.tell("zundra:bridge-status-change", { workspaceId: "ws_1", error });
  expect(store.getSnapshot().notice?.message).toBe(text);
});
