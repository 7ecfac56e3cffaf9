import { afterEach, expect, test, vi } from "vitest";
import { CloudComputer } from "../../tests/doubles/cloud-computer.ts";
import { CloudDevice } from "../../tests/doubles/cloud-device.ts";
import { serviceForTests } from "../../tests/doubles/workspace-service/service-for-tests.ts";
import type { WorkspaceSessionClient } from "./session/session-client.ts";

const all = serviceForTests();
const open: { close: () => void }[] = [];
afterEach(() => {
  for (const each of open.splice(0)) each.close();
  vi.unstubAllGlobals();
});

/** The service says something in words that this program doesn't know. */
const say = (at: string, change: (answer: string) => string, times = 1) =>
  all.service.strike({ name: "altered", at, value: change, times });

const newer = {
  billingSource: "team-plan",
  agents: [{ id: "codex", signedIn: null }, { name: "no id" }],
  entitlements: { firebaseUid: "ada", status: "active", credits: { balance: 5 } },
};

test("unknown words in the settings cost themselves alone", async () => {
  const { ada } = all;
  ada.projects.add({ name: "Garden" });
  say("GET /v1/workspace/bootstrap", (answer) => {
    const { settings, projects, ...rest } = JSON.parse(answer);
    const [garden] = projects;
    return JSON.stringify({
      ...rest,
      settings: { ...settings, ...newer },
      projects: [{ ...garden, kind: "team" }, { id: 7 }],
    });
  });
  const computer = new CloudComputer(all.service);
  open.push(computer);
  const store = await computer.open();
  const { settings, projects, identity } = store.getSnapshot();
  expect(projects.map(({ name }) => name)).toEqual(["Garden"]);
  expect(settings.models).not.toEqual([]);
  expect(identity.entitlements?.credits.balance).toBe(5);
});

const window = async (desk: CloudDevice) => {
  const client = await desk.open();
  await client.index.refreshIndex();
  return client;
};
const lines = async (client: WorkspaceSessionClient) =>
  Object.fromEntries(
    (await client.documents.summaries()).map(({ title, permission }) => [title, permission]),
  );

test("a chat in unknown words asks before it acts, or stays as it was known until the next update", async () => {
  const { chats } = all.ada;
  const desk = new CloudDevice(all.service);
  open.push(desk);
  chats.add({ title: "Harbour", agent: "claude", permission: "full" });
  const client = await window(desk);
  expect(await lines(client)).toMatchObject({ Harbour: "full" });

  chats.add({ title: "Quay", permission: "full" });
  chats.add({ title: "Station", agent: "claude" });
  const cache = await client.cache;
  say("GET /v1/sessions", (answer) =>
    answer.replace('"full"', '"team"').replaceAll('"claude"', '"somebody"'),
  );
  await client.index.refreshIndex();
  expect(await lines(client)).toMatchObject({ Harbour: "full", Quay: "ask" });
  expect(await lines(client)).not.toHaveProperty("Station");

  await cache.putMetadata("indexReader", "an older program");
  expect(await lines(await window(desk))).toMatchObject({ Quay: "full", Station: "edit" });
});

test.each([
  ["an event", '"kind":"turn.item"', '"kind":"turn.thought"'],
  ["a message", '"type":"workspace.changed"', '"type":"workspace.moved"'],
])("%s of an unknown kind ends nothing", async (_name, known, unknown) => {
  const desk = new CloudDevice(all.service);
  open.push(desk);
  const client = await window(desk);
  await client.documents.get("chat");
  await expect.poll(() => all.service.heard("session.subscribe").length).toBeGreaterThan(0);
  const at = known.includes("turn") ? "session.event" : "workspace.changed";
  say(at, (frame) => frame.replace(known, unknown));
  const { chats } = all.ada;
  chats.send("chat", { text: "Where is it?" });
  chats.say("chat", "Down ", "the hill.");
  chats.end("chat");
  await all.clock.pass(1000);
  await expect.poll(() => client.documents.live("chat")).toEqual(chats.get("chat").toJSON());
  expect(all.service.heard("POST /v1/workspace/socket-ticket")).toHaveLength(1);
  expect(desk.told.get(client)!.filter(({ type }) => type === "error")).toEqual([]);
});
