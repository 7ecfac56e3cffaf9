import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { CloudComputer } from "../../tests/doubles/cloud-computer.ts";
import { serviceForTests } from "../../tests/doubles/workspace-service/service-for-tests.ts";
import type { WorkspaceController } from "../workspace/store/workspace-controller.ts";

const all = serviceForTests();
let computer: CloudComputer;

beforeEach(() => {
  computer = new CloudComputer(all.service);
});
afterEach(() => {
  computer.close();
  vi.unstubAllGlobals();
});

/** What the chat that is shown says, line by line. */
const shown = (store: WorkspaceController) =>
  store
    .getSnapshot()
    .chat?.turns.flatMap(({ items }) => items.map(({ text, displayText }) => displayText ?? text));

async function write(store: WorkspaceController, text: string): Promise<void> {
  store.composer.setDraft(text);
  await store.sending.send();
}

test("a chat is written, answered, read again without a network, and continued elsewhere", async () => {
  const { ada } = all;
  const store = await computer.open();
  await write(store, "Where is the harbour?");
  const { selected } = store.getSnapshot();
  expect(ada.chats.get(selected!).document.turns).toHaveLength(1);

  ada.chats.say(selected!, "Down ", "the hill.");
  await vi.waitFor(() => expect(shown(store)).toEqual(["Where is the harbour?", "Down the hill."]));
  ada.chats.end(selected!);
  await vi.waitFor(() => expect(store.getSnapshot().chat?.status).toBe("idle"));

  computer.close();
  computer.setOnline(false);
  const later = await computer.open(selected!);
  await vi.waitFor(() => expect(shown(later)).toEqual(["Where is the harbour?", "Down the hill."]));

  const other = new CloudComputer(all.service);
  const elsewhere = await other.open(selected!);
  await vi.waitFor(() => expect(shown(elsewhere)).toHaveLength(2));
  await write(elsewhere, "And the station?");
  ada.chats.say(selected!, "Up the hill.");
  ada.chats.end(selected!);
  computer.setOnline(true);
  await vi.waitFor(() =>
    expect(shown(later)?.slice(2)).toEqual(["And the station?", "Up the hill."]),
  );
  other.close();
});

test("a chat goes on after the service was away in mid-turn", async () => {
  const { ada, service } = all;
  const store = await computer.open();
  await write(store, "Where is the harbour?");
  const id = store.getSnapshot().selected!;
  const item = ada.chats.item(id, { type: "agentMessage", text: "", status: "inProgress" });
  ada.chats.grow(id, item, "Down ");
  await vi.waitFor(() => expect(shown(store)?.at(-1)).toBe("Down "));
  await service.leave();
  ada.chats.grow(id, item, "the ");
  await service.back();
  ada.chats.grow(id, item, "hill.");
  ada.chats.end(id);
  await vi.waitFor(() => expect(shown(store)?.at(-1)).toBe("Down the hill."), 10_000);
  ada.chats.send(id, { text: "And the station?" });
  await vi.waitFor(() => expect(shown(store)?.at(-1)).toBe("And the station?"), 10_000);
});
