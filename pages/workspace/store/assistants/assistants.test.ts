import type { PersonalBot } from "@zundra/protocol/records/assistants";
import { expect, test, vi } from "vitest";
import { ada, MainProcess, signedIn } from "../../../../tests/doubles/main-process.ts";
import { openPageStoreOver } from "../../../../tests/doubles/page-store.ts";
import { createWorkspaceController } from "../workspace-controller.ts";
import type { PersonalBotsApi } from "./personal-bots-api.ts";

const assistant = (name: string, more: Partial<PersonalBot> = {}): PersonalBot => ({
  id: `bot_${name}`,
  slug: name,
  name,
  status: "active",
  roleKind: "specialist",
  avatar: "ink-fox",
  soulMarkdown: "Helps.",
  defaultAgent: "zundra",
  defaultEffort: "high",
  budgetPolicy: { maxStage2RunsPerHour: 12, maxDailyCredits: 100 },
  primaryChatId: `botchat_${name}`,
  updatedAt: "2027-01-01T00:00:00.000Z",
  ...more,
});

async function openWith(personalBots: Partial<PersonalBotsApi>) {
  vi.stubGlobal("document", { documentElement: { dataset: {} } });
  const main = new MainProcess({
    "identity:status": () => ({
      ...signedIn(),
      configured: true,
      appearance: "system",
      appVersion: "1",
    }),
  });
  const store = createWorkspaceController({ ...main.pageApi(), personalBots });
  await store.boot();
  await vi.waitFor(() => expect(store.getSnapshot().personalBotsLoaded).toBe(true));
  const names = () => store.getSnapshot().personalBots.map(({ name }) => name);
  return { main, store, names };
}

test("somebody is always there: without an active assistant, the chief of staff comes back", async () => {
  const archived = { status: "archived" } as const;
  const chief = vi.fn<PersonalBotsApi["chief"]>();
  chief.mockRejectedValueOnce(new Error("busy"));
  chief.mockResolvedValue(assistant("chief"));
  const { store, names } = await openWith({
    list: async () => [assistant("planner", archived), assistant("chief", archived)],
    chief,
  });
  expect(store.getSnapshot()).toMatchObject({
    personalBotsUid: ada.uid,
    personalBotsChiefFailed: true,
    personalBots: [archived, archived],
  });

  await store.assistants.refreshPersonalBots();
  expect(chief).toHaveBeenLastCalledWith({ restore: true });
  expect(names()).toEqual(["planner", "chief"]);
  expect(store.getSnapshot()).toMatchObject({
    personalBotsChiefFailed: false,
    personalBots: [archived, { status: "active" }],
  });
});

test("what the user does is not undone by a list that was asked for before", async () => {
  const answers: ((bots: PersonalBot[]) => void)[] = [];
  const list = vi.fn<PersonalBotsApi["list"]>();
  const old = [assistant("planner"), assistant("writer")];
  list.mockResolvedValueOnce(old);
  list.mockReturnValueOnce(new Promise((resolve) => answers.push(resolve)));
  list.mockRejectedValue(new Error("offline"));
  const { main, store, names } = await openWith({ list });

  const refreshing = store.assistants.refreshPersonalBots();
  store.assistants.upsert(assistant("cook"));
  store.assistants.upsert(assistant("planner", { status: "archived" }));
  store.assistants.remove("bot_writer");
  answers[0]?.(old);
  await refreshing;
  expect(names()).toEqual(["cook", "planner"]);

  await store.assistants.refreshPersonalBots();
  expect(names()).toEqual(["cook", "planner"]);
  expect(store.getSnapshot().personalBotsFailed).toBe(true);

  await main.tell("identity:changed", { ...signedIn({ ...ada, uid: "ben" }), configured: true });
  store.assistants.setPersonalBots(ada.uid, old);
  expect(names()).toEqual([]);
});

test("an assistant that was deleted elsewhere goes with its conversation", async () => {
  const list = vi.fn<PersonalBotsApi["list"]>();
  list.mockResolvedValueOnce([assistant("planner"), assistant("cook")]);
  list.mockResolvedValue([assistant("cook")]);
  const { main, names } = await openWith({ list });
  await main.tell("workbench:event", { type: "chat-deleted", chatId: "some-chat" });
  await main.tell("workbench:event", { type: "chat-deleted", chatId: "botchat_planner" });
  await vi.waitFor(() => expect(names()).toEqual(["cook"]));
  expect(list).toHaveBeenCalledTimes(2);
});

test("a conversation that is cleared is empty at once, and whole again when that fails", async () => {
  const { store, chats, soon } = await openPageStoreOver("the cloud");
  await soon(() => expect(store.getSnapshot().personalBots).toHaveLength(1));
  const [{ primaryChatId }] = store.getSnapshot().personalBots as [PersonalBot];
  chats.send(primaryChatId, { text: "Good morning" });
  chats.end(primaryChatId);
  await store.chats.selectChat(primaryChatId);
  const shown = () => {
    const { chat, chats: rows } = store.getSnapshot();
    const row = rows.find(({ id }) => id === primaryChatId);
    return [chat?.turns.length, row?.turnCount];
  };
  await soon(() => expect(shown()).toEqual([1, 1]));

  const undo = store.chats.clearChatOptimistic(primaryChatId);
  expect(shown()).toEqual([0, 0]);
  undo();
  await soon(() => expect(shown()).toEqual([1, 1]));
});
