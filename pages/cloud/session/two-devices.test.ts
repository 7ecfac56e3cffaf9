import type { SessionTurn, TurnSubmission } from "@zundra/protocol/session";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type Chance, doRandomSteps, type Trial } from "../../../tests/chats/random-steps.ts";
import { CloudDevice } from "../../../tests/doubles/cloud-device.ts";
import { message, summary } from "../../../tests/doubles/workspace-service/plain-client.ts";
import { serviceForTests } from "../../../tests/doubles/workspace-service/service-for-tests.ts";
import type { WorkspaceSessionClient } from "./session-client.ts";

const all = serviceForTests();
beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] }));
afterEach(() => void vi.useRealTimers());

const steps = 50;
const patient = { timeout: 10_000 };
const config = summary("") as Parameters<WorkspaceSessionClient["outbox"]["create"]>[0];

const sending = "POST /v1/sessions/:chat/turns";
const unreliable = [sending, "PATCH /v1/sessions/:chat", "GET /v1/sessions"];
const misfortunes = [
  ...["away", "lineCut", "answerLost", "nonsense"].flatMap((name) =>
    unreliable.map((at) => ({ name, at })),
  ),
  { name: "refuses", at: sending, value: "413 too_large" },
  { name: "away", at: "POST /v1/workspace/socket-ticket" },
  ...["twice", "missing", "swapped", "closes"].map((name) => ({ name, at: "session.event" })),
] as Parameters<typeof all.service.strike>;

const textsOf = ({ turns }: { turns: readonly SessionTurn[] }): string[] =>
  turns.map(({ items }) => items[0]?.text ?? "");

const byId = (chats: readonly { id: string }[]) =>
  chats.toSorted((one, other) => one.id.localeCompare(other.id));

test("two devices on a faulty network end with the same chats, and nobody's words are lost", async () => {
  expect.hasAssertions();
  const seeds = process.env.ZUNDRA_NEW_SEEDS === "1" ? undefined : [1, 2, 3, 4, 5, 6, 7, 8];
  await doRandomSteps({ steps, ...(seeds && { seeds }), begin });
});

function begin(chance: Chance): Trial {
  const { chats } = all.ada;
  const devices = [new CloudDevice(all.service), new CloudDevice(all.service)];
  /** What was written, by device and chat, in its order. */
  const written = new Map<string, string[]>();
  /** What went back into a composer, or was deleted after it had arrived. */
  const returned = new Set<string>();
  let count = 0;
  let done = 0;
  for (const { id } of chats.list.all) chats.remove(id);
  chats.add({ id: "chat" });

  const anyDevice = () => chance.pick(devices)!;
  /** Whoever does something there may fail, and is told so. */
  const inWindow =
    (work: (client: WorkspaceSessionClient, chatId: string, device: CloudDevice) => unknown) =>
    async () => {
      const device = anyDevice();
      const client = chance.pick(device.windows) ?? (await device.open());
      const chat = chance.pick(await client.documents.summaries());
      await Promise.resolve(work(client, chat?.id ?? "chat", device)).catch(() => {});
    };
  const write = inWindow(async (client, chatId, device) => {
    const text = `Text ${count++}`;
    const place = `${devices.indexOf(device)} ${chatId}`;
    written.set(place, [...(written.get(place) ?? []), text]);
    const submission = message(text) as TurnSubmission;
    await client.outbox.send(chatId, submission).catch(() => returned.add(text));
  });
  const atWork = (act: (chatId: string) => unknown) => () => {
    const chat = chance.pick(chats.list.all.filter(({ running }) => running));
    if (chat) act(chat.id);
  };

  return {
    steps: {
      write,
      "write again": write,
      rename: inWindow((client, chatId) =>
        client.outbox.patchOfflineAware(chatId, { title: `Title ${count++}` }),
      ),
      begin: inWindow((client) => client.outbox.create(config, chance.below(2) > 0)),
      look: inWindow((client, chatId) => client.documents.get(chatId)),
      open: () => anyDevice().open(),
      restart: () => anyDevice().close(),
      "lose the network": () => anyDevice().goOffline(),
      "find the network": () => anyDevice().goOnline(),
      "have bad luck": () => all.service.strike(chance.pick(misfortunes)!),
      wait: () => vi.advanceTimersByTimeAsync(5000),
      answer: atWork((chatId) => chats.say(chatId, "Well, ", "yes.")),
      end: atWork((chatId) => chats.end(chatId)),
      "end badly": atWork((chatId) => chats.end(chatId, "failed", "No")),
      delete: () => {
        const chat = chance.pick(chats.list.all);
        if (!chat || chance.below(4) > 0) return;
        for (const text of textsOf(chat)) returned.add(text);
        chats.remove(chat.id);
      },
    },
    compare: async () => {
      await new Promise(setImmediate);
      done += 1;
      if (done < steps) return;
      await settle(devices, returned);
      const arrived = chats.list.all.flatMap(textsOf);
      for (const texts of written.values()) {
        const kept = texts.filter((text) => !returned.has(text));
        expect(arrived.filter((text) => kept.includes(text))).toEqual(kept);
      }
    },
    end: () => {
      all.service.recover();
      for (const device of devices) device.close();
    },
  };
}

/** Everything gets well, and all goes on until nothing waits any more. */
async function settle(devices: readonly CloudDevice[], returned: Set<string>): Promise<void> {
  const { chats } = all.ada;
  all.service.recover();
  for (const device of devices) {
    if (device.windows.length === 0) await device.open();
    device.goOnline();
  }
  const windows = devices.flatMap((device) => device.windows);
  const goOn = async () => {
    for (const { id, running } of chats.list.all) if (running) chats.end(id);
    await all.clock.pass(1000);
    await vi.advanceTimersByTimeAsync(1000);
    for (const client of windows) await takeBack(client, returned);
    const waiting = await Promise.all(windows.map((client) => client.outbox.pending()));
    return [...waiting.flat(), ...chats.list.all.filter(({ running }) => running)];
  };
  await expect.poll(goOn, { ...patient, interval: 5 }).toEqual([]);
  // Windows hear of what others began as soon as something happens there.
  for (const chat of chats.list.all) chat.update({ unread: false });
  await all.clock.pass(1000);
  for (const client of windows) await expectSame(client);
}

async function takeBack({ outbox }: WorkspaceSessionClient, returned: Set<string>): Promise<void> {
  for (const { chatId, key } of await outbox.refused()) {
    const taken = await outbox.withdraw(chatId, key);
    if (taken) returned.add(taken.text);
  }
}

async function expectSame({ documents }: WorkspaceSessionClient): Promise<void> {
  const service = all.ada.chats.list.all;
  await expect
    .poll(async () => byId(await documents.summaries()), patient)
    .toMatchObject(byId(service.map((chat) => chat.toJSON().chat)));
  for (const chat of service) {
    await documents.get(chat.id);
    await expect.poll(() => documents.live(chat.id), patient).toEqual(chat.toJSON());
  }
}
