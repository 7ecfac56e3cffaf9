import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { CloudComputer } from "../../../tests/doubles/cloud-computer.ts";
import { serviceForTests } from "../../../tests/doubles/workspace-service/service-for-tests.ts";
import type { WorkspaceController } from "../../workspace/store/workspace-controller.ts";

const all = serviceForTests();
let office: CloudComputer;
let home: CloudComputer;

beforeEach(() => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  office = new CloudComputer(all.service);
  home = new CloudComputer(all.service);
});
afterEach(() => {
  office.close();
  home.close();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const soon = (check: () => unknown) =>
  vi.waitFor(async () => {
    await all.clock.pass(250);
    await vi.advanceTimersByTimeAsync(1000);
    await new Promise(setImmediate);
    await check();
  }, 5000);

const shared = () =>
  all.ada.drafts.cells.flatMap(({ entry }) => (entry?.draft ? [entry.draft] : [])).toSorted();
const listed = async ({ api }: WorkspaceController) =>
  (await api!.drafts!.list!()).map(({ text }) => text).toSorted();

test("what is written for a chat is there on the other device, and gone once it is sent", async () => {
  const { id } = all.ada.chats.add({ title: "Harbour" });
  const atOffice = await office.open(id);
  const atHome = await home.open();
  atOffice.composer.setDraft("Where is");
  await soon(() => expect(atHome.composer.sessionOf("work", id)?.draft).toBe("Where is"));
  await atHome.chats.selectChat(id);
  expect(atHome.getSnapshot().draft).toBe("Where is");

  atHome.composer.setDraft("Where is the harbour?");
  await soon(() => expect(shared()).toEqual(["Where is the harbour?"]));
  // It stays under the hands of whoever has it before them.
  expect(atOffice.getSnapshot().draft).toBe("Where is");
  atOffice.chats.newChat();
  await soon(() => {
    expect(atOffice.composer.sessionOf("work", id)?.draft).toBe("Where is the harbour?");
  });
  await atHome.sending.send();
  await soon(() => expect(shared()).toEqual([]));
  await soon(() => expect(atOffice.composer.sessionOf("work", id)?.draft).toBe(""));
});

test("a message begun for a new chat is listed elsewhere, and continued there as the same draft", async () => {
  const atOffice = await office.open();
  const atHome = await home.open();
  atOffice.composer.setDraft("Dear Ben");
  atHome.composer.setDraft("Milk");
  await soon(async () => expect(await listed(atHome)).toEqual(["Dear Ben", "Milk"]));
  expect(atHome.getSnapshot().draft).toBe("Milk");

  const [row] = (await atHome.api!.drafts!.list!()).filter(({ text }) => text === "Dear Ben");
  await atHome.api!.drafts!.open!(row!.owner, row!.key);
  await soon(() => expect(atHome.getSnapshot().draft).toBe("Dear Ben"));
  atHome.composer.setDraft("Dear Ben, hello");
  await soon(() => expect(shared()).toContain("Dear Ben, hello"));
  atOffice.chats.newChat();
  await soon(async () => {
    expect(await listed(atHome)).toEqual(["Dear Ben, hello", "Milk"]);
    expect(await listed(atOffice)).toEqual(["Dear Ben, hello", "Milk"]);
  });
});

test("of two texts for one chat that were written without a network, none is lost", async () => {
  const { id } = all.ada.chats.add({ title: "Harbour" });
  const atOffice = await office.open(id);
  const atHome = await home.open(id);
  home.setOnline(false);
  office.setOnline(false);
  atOffice.composer.setDraft("One");
  atHome.composer.setDraft("Two");
  office.setOnline(true);
  await soon(() => expect(shared()).toEqual(["One"]));
  home.close();
  const later = await home.open(id);
  home.setOnline(true);
  await soon(() => expect(shared()).toEqual(["One", "Two"]));
  await soon(async () => expect(await listed(later)).toEqual(["One", "Two"]));
  expect(later.getSnapshot().draft).toBe("Two");
});

test("a message that came back, and may have arrived, stands once on the other device", async () => {
  const { id } = all.ada.chats.add({ title: "Harbour" });
  const atHome = await home.open();
  const { agent, config } = atHome.getSnapshot();
  const place = { module: "work", selected: id, stagedChatId: null, projectId: null } as const;
  const sent = { clientMessageId: crypto.randomUUID(), submissionChatId: id };
  const entry = {
    ...place,
    ...sent,
    agent,
    config,
    key: `work:${id}`,
    draft: "Two",
    attachments: [],
  };
  const cell = { id: "a".repeat(64), key: entry.key, entry };
  all.ada.drafts.change("elsewhere", [cell]);
  await soon(() => expect(atHome.composer.sessionOf("work", id)?.draft).toBe("Two"));
  for (let round = 0; round < 5; round += 1) await soon(() => undefined);
  expect(home.program.draftsOf(home.main).filter(({ draft }) => draft)).toHaveLength(1);
});

test("what is too large for the service is told, and holds up nothing else", async () => {
  const store = await office.open();
  const told: object[] = [];
  store.api!.chats!.onEvent!((event) => {
    if (event.type === "draft-sync-state") told.push(event);
  });
  store.composer.setDraft("x".repeat(500_000));
  store.chats.newChat();
  store.composer.setDraft("Dear Ben");
  await soon(() => expect(shared()).toEqual(["Dear Ben"]));
  await soon(() => expect(told.at(-1)).toMatchObject({ state: "unavailable" }));
  expect(store.getSnapshot().syncIssues).toContain("drafts.syncLimit");
});

test("a service that knows drafts only as a list gets and gives them all the same", async () => {
  all.ada.features = {};
  const { id } = all.ada.chats.add({ title: "Harbour" });
  const other = all.ada.chats.add({ title: "Quay" }).id;
  const atOffice = await office.open(id);
  const atHome = await home.open(other);
  const listed = () => JSON.stringify(all.ada.oldDrafts);
  atOffice.composer.setDraft("Where is");
  await soon(() => expect(listed()).toContain("Where is"));
  await soon(() => expect(atHome.composer.sessionOf("work", id)?.draft).toBe("Where is"));
  atOffice.composer.setDraft("Where is it");
  await soon(() => expect(atHome.composer.sessionOf("work", id)?.draft).toBe("Where is it"));
  // Each puts its own into the list, and leaves the other's there.
  atHome.composer.setDraft("Which quay?");
  await soon(() => expect(listed()).toMatch(/Where is.*Which quay/));

  await atOffice.sending.send();
  await soon(() => expect(listed()).not.toContain("Where is"));
  await soon(() => expect(atHome.composer.sessionOf("work", id)?.draft).toBe(""));
  atOffice.chats.newChat();
  await soon(() => expect(listed()).toContain("Which quay?"));
  await atOffice.chats.selectChat(id);
  expect(atOffice.getSnapshot().draft).toBe("");
});

test("what was begun is no draft again once it is sent, although nobody heard that a list has it", async () => {
  all.ada.features = {};
  const { id } = all.ada.chats.add({ title: "Harbour" });
  const store = await office.open(id);
  all.service.strike({ name: "answerLost", at: "PUT /v1/workspace/drafts", times: 1 });
  store.composer.setDraft("Where");
  await soon(() => expect(JSON.stringify(all.ada.oldDrafts)).toContain("Where"));
  store.composer.setDraft("Where is it?");
  await store.sending.send();
  store.chats.newChat();
  await soon(() => expect(all.ada.oldDrafts).toEqual([]));
  expect(store.composer.sessionOf("work", id)?.draft ?? "").toBe("");
});

test("a message that was sent is no draft again, although a list still has it", async () => {
  all.ada.features = {};
  const { id } = all.ada.chats.add({ title: "Harbour" });
  all.ada.chats.send(id, { text: "Where is it?" });
  all.ada.oldDrafts = [{ key: `work:${id}`, selected: id, draft: "Where is it?", attachments: [] }];
  const store = await office.open(id);
  store.chats.newChat();
  for (let round = 0; round < 3; round += 1) await soon(() => undefined);
  expect(store.composer.sessionOf("work", id)?.draft ?? "").toBe("");
  expect(JSON.stringify(all.ada.oldDrafts)).toContain("Where is it?");
});
