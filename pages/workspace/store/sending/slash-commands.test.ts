import { afterEach, expect, test, vi } from "vitest";
import { settled } from "../../../../tests/doubles/manual-clock.ts";
import { openPageStore } from "../../../../tests/doubles/page-store.ts";
import type { WorkspaceSnapshot } from "../snapshot.ts";

afterEach(() => vi.unstubAllGlobals());

/** A chat with two answered questions. */
async function openWithChat() {
  const opened = await openPageStore();
  const { program, store } = opened;
  const { id } = program.chats.add({ title: "Tides" });
  for (const text of ["One", "Two"]) {
    program.chats.send(id, { text });
    program.chats.say(id, `About ${text}`);
    program.chats.end(id);
  }
  await store.chats.selectChat(id);
  await settled();
  const write = async (text: string) => {
    store.composer.setDraft(text);
    await store.sending.send();
    await settled();
  };
  return { ...opened, id, write };
}

test.each<[text: string, changes: Partial<WorkspaceSnapshot>]>([
  ["/DIFF", { chatDetailsPanel: "diff" }],
  ["/Artifact", { chatDetailsPanel: "artifacts" }],
  ["/cs tide table", { codeSearchOpen: true, codeSearchQuery: "tide table" }],
  ["/permissions", { composerMenuRequest: { kind: "permission", id: expect.any(Number) } }],
  ["/quota", { settingsOpen: true, settingsTab: "account", settingsSection: "google-billing" }],
  ["/computer", { settingsOpen: true, settingsTab: "computer" }],
  ["/goal", { workflowMode: "goal" }],
  ["/side", { workflowMode: "side" }],
  ["/tasks", { taskPanelOpen: true }],
  ["/resume", { searchShown: true }],
  ["/new", { selected: null }],
])("%s is a command and leaves the composer empty", async (text, changes) => {
  const { program, store, id, write } = await openWithChat();
  await write(text);
  expect(store.getSnapshot()).toMatchObject({ ...changes, draft: "" });
  expect(program.chats.get(id).turns).toHaveLength(2);
});

test.each([
  ["/rewind 0", "local.command.rewind"],
  ["/undo 3", "local.command.rewind"],
  ["/effort HIGH", "local.command.effort"],
  ["/model gpt-1", "local.command.model"],
  ["/teamwork now", "agent.zundraApproval"],
])("%s is refused, and stays to be corrected", async (text, message) => {
  const { store, write } = await openWithChat();
  await write(text);
  expect(store.getSnapshot()).toMatchObject({ draft: text, notice: { message, error: true } });
});

test.each([
  "/undo",
  "/search tides",
  "/add-dir /w",
  "/open a.md",
  "/btw Why?",
  "/goal Map the tides",
  "/schedule Look each day",
  "/review",
  "/image",
])("%s waits for the device that has the project's files", async (text) => {
  const { program, store, write } = await openWithChat();
  const chat = { title: "Beds", cwd: "/w", scope: "folder", projectId: "p" } as const;
  const { id } = program.chats.add(chat);
  await store.chats.selectChat(id);
  const place = { cwd: "/w", kind: "desktop", storageMode: "local", available: false } as const;
  program.projects.push({ id: "p", name: "Garden", ...place } as never);
  program.tell({ type: "projects-updated" });
  await settled();
  await write(text);
  expect(store.getSnapshot()).toMatchObject({
    draft: text,
    notice: { message: "shell.offlineActionUnavailable", error: true },
  });
});

test.each(["/rename", "/compact it", "/etc/hosts is empty", "/unknown"])(
  "%s goes to the agent",
  async (text) => {
    const { program, id, write } = await openWithChat();
    await write(text);
    expect(program.chats.get(id).turns[2]?.items[0]?.displayText).toBe(text);
  },
);

test("commands change the chat: its title, its model for one turn, its end", async () => {
  const { program, store, id, write } = await openWithChat();
  const chat = program.chats.get(id);
  await write("/rename  Moon and tides ");
  await write("/rewind 2");
  expect([chat.title, chat.turns.length]).toEqual(["Moon and tides", 1]);
  await write("/model gemini-4-neon How high?");
  expect(chat.turns[1]).toMatchObject({ model: "gemini-4-neon" });
  expect([chat.turns[1]?.items[0]?.displayText, chat.model]).toEqual([
    "How high?",
    "gemini-4-hydrogen",
  ]);
  await write("/model gemini-4-neon How low?");
  expect(store.getSnapshot().notice?.message).toBe("local.command.modelBusy");
});

test("turns to go back to are counted from the first, also while only the newest are here", async () => {
  const { program, store, write } = await openWithChat();
  const { id } = program.chats.add({ title: "Moon" });
  for (let count = 0; count < 50; count += 1) {
    program.chats.send(id, { text: String(count) });
    program.chats.end(id);
  }
  await program.told();
  const release = program.hold("chats:get");
  const reading = store.chats.selectChat(id);
  release();
  await reading;
  expect(store.getSnapshot().chat?.turns).toHaveLength(35);
  await write("/rewind 20");
  expect(program.chats.get(id).turns).toHaveLength(19);
});

test("a review with instructions is a turn that changes nothing", async () => {
  const { main, program, store, id, write } = await openWithChat();
  await write("/review the tables");
  const { args } = main.asked.findLast(({ channel }) => channel === "chats:send") ?? { args: [] };
  expect([args[1], args[4]]).toMatchObject([
    "the tables",
    { workflowKind: "review", readOnly: true },
  ]);
  expect(program.chats.get(id).turns[2]?.workflowKind).toBe("review");
  expect(store.getSnapshot()).toMatchObject({ draft: "", workflowMode: null });
});

test("answers are copied, counted from the last", async () => {
  const { store, write } = await openWithChat();
  const copied: string[] = [];
  vi.stubGlobal("navigator", {
    clipboard: { writeText: async (text: string) => void copied.push(text) },
  });
  await write("/copy");
  await write("/copy 2");
  expect([copied, store.getSnapshot().draft]).toEqual([["About Two", "About One"], ""]);
  await write("/copy 7");
  expect([copied.length, store.getSnapshot().draft]).toEqual([2, "/copy 7"]);
});

test("other agents have their own commands", async () => {
  const { main, program, store, write } = await openWithChat();
  const { id } = program.chats.add({ title: "Moon", agent: "claude" });
  await main.tell("app:deep-link", { kind: "chat", chatId: id });
  await settled();
  await write("/plan");
  expect(program.chats.get(id).executionMode).toBe("plan");
  await write("/permissions");
  expect(store.getSnapshot().composerMenuRequest?.kind).toBe("permission");
  await write("/diff");
  expect(program.chats.get(id).turns[0]?.items[0]?.displayText).toBe("/diff");
});
