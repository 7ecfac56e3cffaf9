import { isBotChatId } from "@zundra/protocol/chat-list";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type Chance, doRandomSteps, type Trial } from "../../tests/chats/random-steps.ts";
import { CloudComputer } from "../../tests/doubles/cloud-computer.ts";
import { settingsWith } from "../../tests/doubles/main-process.ts";
import { serviceForTests } from "../../tests/doubles/workspace-service/service-for-tests.ts";
import type { WorkspaceController } from "../workspace/store/workspace-controller.ts";

const all = serviceForTests();
beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] }));
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const steps = 60;
const misfortunes = [
  { name: "away", at: "POST /v1/sessions/:chat/turns" },
  { name: "answerLost", at: "POST /v1/sessions/:chat/turns" },
  { name: "answerLost", at: "POST /v1/sessions/:chat/queue" },
  { name: "refuses", at: "POST /v1/sessions/:chat/turns", value: "413 too_large" },
  { name: "away", at: "GET /v1/sessions/:chat" },
  { name: "away", at: "PATCH /v1/workspace/settings" },
  { name: "answerLost", at: "PATCH /v1/workspace/settings" },
  { name: "away", at: "GET /v1/workspace/bootstrap" },
  { name: "away", at: "PATCH /v1/workspace/drafts" },
  { name: "answerLost", at: "PATCH /v1/workspace/drafts" },
  { name: "away", at: "GET /v1/workspace/drafts" },
  { name: "closes", at: "session.event" },
  { name: "missing", at: "session.event" },
] as Parameters<typeof all.service.strike>;

test.each([
  ["every text is somewhere, and two pages show the same", true],
  ["so it is with a service that knows drafts only as a list", false],
])(
  "whatever happens to network and service, %s",
  async (_name, draftPatch) => {
    expect.hasAssertions();
    if (!draftPatch) delete all.ada.features.draftPatch;
    const seeds =
      process.env.ZUNDRA_NEW_SEEDS === "1"
        ? undefined
        : [1, 2, 3, 4, 5, 1658229978, 1394641798, 1277198805];
    await doRandomSteps({ steps, ...(seeds && { seeds }), begin });
  },
  120_000,
);

const said = ({
  turns,
}: {
  turns: readonly { items: readonly { text?: string | undefined }[] }[];
}) => turns.map(({ items }) => items[0]?.text);

const shared = () => all.ada.drafts.cells.flatMap(({ entry }) => entry?.draft || []);
const listed = async ({ pages }: CloudComputer) =>
  ((await pages[0]!.api.drafts?.list?.()) ?? []).map(({ text }) => text);

function begin(chance: Chance): Trial {
  const { chats, queues } = all.ada;
  const computers = [new CloudComputer(all.service), new CloudComputer(all.service)];
  const written: string[] = [];
  let done = 0;
  let choices = 0;
  all.ada.preferences = {};
  for (const { id } of chats.list.all) chats.remove(id);
  chats.add({ id: "chat", title: "Harbour" });

  const inPage =
    (work: (store: WorkspaceController, computer: CloudComputer) => unknown) => async () => {
      const computer = chance.pick(computers)!;
      const store = computer.pages[0]?.store ?? (await computer.open("chat"));
      void Promise.resolve(work(store, computer)).catch(() => undefined);
    };
  const writeMore = (store: WorkspaceController) => {
    // What is still in the composer goes with it.
    const text = `Text ${written.length}.`;
    written.push(text);
    store.composer.setDraft([store.getSnapshot().draft, text].filter(Boolean).join("\n"));
  };
  const write = inPage((store) => {
    writeMore(store);
    return store.sending.send();
  });
  const atWork = (act: (chatId: string) => unknown) => () => {
    const chat = chance.pick(chats.list.all.filter(({ running }) => running));
    if (chat) act(chat.id);
  };
  const pass = async (ms: number) => {
    await all.clock.pass(ms);
    await vi.advanceTimersByTimeAsync(ms);
    await new Promise(setImmediate);
  };
  const places = () =>
    [
      ...chats.list.all.flatMap((chat) => said(chat.document)),
      ...chats.list.all.map(({ id }) => JSON.stringify(queues.state(id))),
      ...all.ada.drafts.cells.map(({ entry }) => entry?.draft),
      JSON.stringify(all.ada.oldDrafts),
      ...computers.flatMap(({ program, main }) => program.draftsOf(main).map(({ draft }) => draft)),
    ].join("\n");

  const settle = async () => {
    all.service.recover();
    for (const computer of computers) {
      if (computer.pages.length === 0) await computer.open("chat");
      computer.setOnline(true);
    }
  };
  /** Everything goes on until it is so. */
  const eventually = async (check: () => unknown) => {
    for (let round = 0; ; round += 1) {
      for (const { id, running } of chats.list.all) if (running) chats.end(id);
      await pass(2000);
      try {
        await check();
        return;
      } catch (error) {
        if (round === 200) throw error;
      }
    }
  };
  return {
    steps: {
      write,
      "write again": write,
      "begin to write": inPage(writeMore),
      "change a setting": inPage((store) =>
        store.settings.updatePreferences({ geminiImageModel: `model-${choices++}` }),
      ),
      select: inPage((store) => store.chats.selectChat("chat")),
      "begin a chat": inPage((store) => store.chats.newChat()),
      "lose the network": inPage((_store, computer) => computer.setOnline(false)),
      "find the network": inPage((_store, computer) => computer.setOnline(true)),
      "have bad luck": () => {
        const { at, ...misfortune } = chance.pick(misfortunes)!;
        const isOfList = at === "PATCH /v1/workspace/drafts" && !all.ada.features.draftPatch;
        all.service.strike({ ...misfortune, at: isOfList ? "PUT /v1/workspace/drafts" : at });
      },
      "close the window": () => chance.pick(computers)!.close(),
      wait: () => pass(3000),
      answer: atWork((id) => chats.say(id, "Well, ", "yes.")),
      end: atWork((id) => chats.end(id)),
    },
    compare: async () => {
      await new Promise(setImmediate);
      done += 1;
      if (done < steps) return;
      await settle();
      await eventually(() => {
        const now = places();
        expect(written.filter((text) => !now.includes(text))).toEqual([]);
      });
      // What is being written stays as it is until the user has left it.
      for (const { pages } of computers) pages[0]!.store.chats.newChat();
      await eventually(async () => {
        // Of such a list each computer shows what it has itself.
        if (!all.ada.features.draftPatch) return;
        const expected = new Set(shared());
        for (const each of computers) expect(new Set(await listed(each))).toEqual(expected);
      });
      for (const { pages } of computers) await pages[0]!.store.chats.selectChat("chat");
      await eventually(() => {
        const used = chats.list.all.filter(({ document }) => document.turns.length > 0);
        const ids = new Set(["chat", ...used.map(({ id }) => id)]);
        for (const { pages } of computers) {
          const { chat, chats: rows, queueState, settings } = pages[0]!.store.getSnapshot();
          const { geminiImageModel } = settingsWith().preferences;
          const chosen = { geminiImageModel, ...all.ada.preferences };
          expect(settings.preferences).toMatchObject(chosen);
          expect(said(chat!)).toEqual(said(chats.get("chat").document));
          const { items: waiting } = queues.state("chat") as { items: object[] };
          expect(queueState?.items ?? []).toMatchObject(waiting);
          const own = rows.filter(({ id }) => !isBotChatId(id));
          expect(new Set(own.map(({ id }) => id))).toEqual(ids);
        }
      });
    },
    end: () => {
      all.service.recover();
      for (const computer of computers) computer.close();
    },
  };
}
