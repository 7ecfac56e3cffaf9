import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { CloudComputer } from "../../../tests/doubles/cloud-computer.ts";
import { serviceForTests } from "../../../tests/doubles/workspace-service/service-for-tests.ts";

const all = serviceForTests();
let computer: CloudComputer;

beforeEach(() => {
  computer = new CloudComputer(all.service);
});
afterEach(() => {
  computer.close();
  vi.unstubAllGlobals();
});

const attic = { deviceId: "attic", deviceName: "Attic", clientKind: "desktop", platform: "linux" };

async function write(text: string) {
  const { id } = all.ada.chats.add({
    title: "Photos",
    storageMode: "local",
    targetDeviceId: "attic",
  });
  const store = await computer.open(id);
  await vi.waitFor(() => expect(store.getSnapshot().chat?.id).toBe(id));
  store.composer.setDraft(text);
  await store.sending.send();
  const items = all.ada.wakes.items(id) as { text: string }[];
  const waiting = items.map((item) => item.text);
  const { draft, offlineRelay, notice } = store.getSnapshot();
  return { store, id, waiting, draft, offlineRelay, notice };
}

test.each(["is known to be", "turns out to be"])(
  "a message for a device that %s away waits for it",
  async (when) => {
    if (when === "is known to be") all.ada.devices.describe(attic);
    const { waiting, draft, offlineRelay = null, notice } = await write("Rename them.");
    expect({ waiting, draft, offlineRelay, notice }).toEqual({
      waiting: ["Rename them."],
      draft: "",
      offlineRelay: null,
      notice: null,
    });
  },
);

test("where nobody could pay for it later, the message stays, and what can be done is told", async () => {
  const value = "409 subscription_device_offline";
  all.service.strike({ name: "refuses", at: "POST /v1/sessions/:chat/turns", value });
  const { id, waiting, draft, offlineRelay, store } = await write("Rename them.");
  expect([waiting, draft]).toEqual([[], "Rename them."]);
  expect(offlineRelay).toEqual({ chatId: id, code: "subscription_device_offline" });
  await store.waking.queueForWake();
  expect(all.ada.wakes.items(id)).toMatchObject([{ text: "Rename them." }]);
  expect(store.getSnapshot()).toMatchObject({
    draft: "",
    offlineRelay: null,
    notice: { message: "shell.wakeQueued" },
  });
});

test("the page knows the account's devices, and one that is removed is gone", async () => {
  all.ada.devices.describe(attic);
  const store = await computer.open();
  const names = () => store.getSnapshot().devices?.map(({ deviceName }) => deviceName);
  await vi.waitFor(() => expect(names()).toContain("Attic"));
  // What can't be read afterwards makes nobody believe that it is still there.
  all.service.strike({ name: "away", at: "GET /v1/workspace/bootstrap", times: 1 });
  await store.api!.devices!.remove!("attic");
  expect(names()).not.toContain("Attic");
});
