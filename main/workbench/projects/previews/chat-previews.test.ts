import { mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { PreviewState } from "@zundra/protocol/records/previews";
import { expect, onTestFinished, test, vi } from "vitest";
import { ChatPreviews } from "./chat-previews.ts";
import { startPreviewWith } from "./leases.ts";
import { ProjectPreviews } from "./previews.ts";

test("a chat of the cloud runs what lies in its folder here, as long as that is shared", async () => {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), "zundra-previews-")));
  writeFileSync(join(folder, "index.html"), '<script src="app.js"></script>');
  writeFileSync(join(folder, "app.js"), "");
  let last: PreviewState | undefined;
  const servers = new ProjectPreviews({
    start: startPreviewWith({ framedBy: [] }),
    onChange: (state) => (last = state),
  });
  onTestFinished(async () => {
    await servers.stopAll();
    rmSync(folder, { recursive: true });
  });
  let shared = [folder];
  const previews = new ChatPreviews({
    previews: servers,
    chat: () => undefined,
    project: () => expect.fail(),
    chats: () => [],
    projects: () => [],
    mountedFolder: (chatId) => (chatId === "far" ? shared[0] : undefined),
    sharedFolders: () => shared,
    emit: () => {},
  });
  const become = (status: PreviewState["status"]) =>
    vi.waitFor(() => expect(last).toMatchObject({ status }));

  await expect(previews.list({ chatId: "other" }, [])).rejects.toThrow("Choose an authorized");
  expect(await previews.list({ chatId: "far" }, [])).toMatchObject([{ root: folder }]);
  await previews.action({ chatId: "far" }, folder, "start");
  await become("running");
  const stopUnscoped = vi.spyOn(servers, "stopUnscoped");
  previews.releaseUnscopedProjectPreviews();
  await vi.waitFor(() => expect(stopUnscoped).toHaveResolved());
  expect(last).toMatchObject({ status: "running" });
  shared = [];
  previews.releaseUnscopedProjectPreviews();
  await become("stopped");
});
