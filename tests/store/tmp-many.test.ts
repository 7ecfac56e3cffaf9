import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createWorkspaceController } from "../../pages/workspace/store/workspace-controller.ts";
import { type Chance, doRandomSteps } from "../chats/random-steps.ts";
import { MainProcess } from "../doubles/main-process.ts";
import { ProgramDouble } from "../doubles/program-double.ts";

beforeEach(() => {
  vi.stubGlobal("document", { documentElement: { dataset: {} } });
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** Lets everything happen that is under way, retries included. */
async function settled(): Promise<void> {
  for (let round = 0; round < 3; round += 1) {
    await vi.advanceTimersByTimeAsync(40_000);
    await new Promise((resolve) => setImmediate(resolve));
  }
}

/** Where a user wrote something: a chat, or a new one. */
type Place = string;

/** One window, and what was written in it, by account. */
class TestWindow {
  readonly main = new MainProcess();
  store = createWorkspaceController(undefined);
  /** By account, and there by place. */
  readonly #written = new Map<string, Map<Place, string>>();
  #newChats = 0;
  /** By account: what was written for these chats has gone with them; what others wrote stays. */
  readonly deleted = new Set<string>();

  async open(): Promise<void> {
    this.store.destroy();
    this.store = createWorkspaceController(this.main.pageApi());
    await this.store.boot();
  }

  textsOf(uid: string): Map<Place, string> {
    const texts = this.#written.get(uid) ?? new Map<Place, string>();
    this.#written.set(uid, texts);
    return texts;
  }

  /** Where the user writes now. */
  placeFor(uid: string): Place {
    const { selected, draft } = this.store.getSnapshot();
    const [known] = [...this.textsOf(uid)].find(([, text]) => text === draft) ?? [];
    return selected ?? known ?? `new ${(this.#newChats += 1)}`;
  }
}

test("whatever happens to pages, chats and accounts, no text is lost and each page shows what is", () =>
  doRandomSteps({
    steps: 70, seeds: Array.from({ length: 1500 }, (_, at) => at * 7919 + 11),
    begin: (chance) => { (globalThis as any).nth = ((globalThis as any).nth ?? 0) + 1; if ((globalThis as any).nth % 50 === 0) process.stderr.write(`${(globalThis as any).nth} ${performance.now()|0}\n`); return begin(chance); },
  }));

const channels = [
  "drafts:save",
  "chats:update",
  "chats:get",
  "chats:delete",
  "chats:list",
] as const;

function begin(chance: Chance) {
  const windows = [new TestWindow(), new TestWindow()] as const;
  const program = new ProgramDouble(windows[0].main);
  program.openWindow(windows[1].main);
  let uid: string | undefined = "ada";
  let lastText = 0;
  const opened = (async () => {
    for (const window of windows) await window.open();
  })();

  const pick = () => chance.pick(windows) ?? windows[0];
  const late: (() => void)[] = [];
  const pickChat = () => chance.pick([...program.chats.records.values()])?.id;

  const allSettled = async () => {
    for (const release of late.splice(0)) release();
    await settled();
  };

  const steps = {
    write: (window: TestWindow, account: string) => {
      const text = `text ${(lastText += 1)}`;
      window.textsOf(account).set(window.placeFor(account), text);
      window.store.composer.setDraft(text);
    },
    "write nothing": (window: TestWindow, account: string) => {
      window.textsOf(account).delete(window.placeFor(account));
      window.store.composer.setDraft("");
    },
    "select a chat": ({ store }: TestWindow) => {
      const chatId = pickChat();
      if (chatId) void store.chats.selectChat(chatId);
    },
    "begin a new chat": ({ store }: TestWindow) => store.chats.newChat(),
    rename: ({ store }: TestWindow) => {
      const chatId = pickChat();
      const title = `Title ${chance.below(1000)}`;
      if (chatId) store.chatList.renameChat(chatId, title).catch(() => undefined);
    },
    "delete a chat": (window: TestWindow, account: string) => {
      const chatId = pickChat();
      if (!chatId || program.chats.get(chatId).status === "running") return;
      window.store.chats.deleteChat(chatId).then(
        () => window.deleted.add(`${account} ${chatId}`),
        () => undefined,
      );
    },
    reload: async (window: TestWindow) => {
      await allSettled();
      await window.open();
    },
    "sign out": async () => {
      // What was refused is tried again within a second.
      await settled();
      uid = undefined;
      await program.signOut();
    },
  };

  const events = {
    "a chat appears": () => {
      const { id } = program.chats.create({});
      program.chats.update(id, { title: `Chat ${program.chats.records.size}` });
    },
    "an agent answers": () => {
      const chatId = pickChat();
      if (!chatId || program.chats.get(chatId).status === "running") return;
      program.chats.send(chatId, { text: "Hello" });
      program.chats.say(chatId, "One", " two", " three");
    },
    "an agent ends": () => {
      const chatId = pickChat();
      if (chatId && program.chats.get(chatId).status === "running") program.chats.end(chatId);
    },
    "answers come late": async () => {
      await opened;
      const channel = chance.pick(channels);
      if (channel) late.push(program.hold(channel));
    },
    "a call fails": () => {
      const channel = chance.pick(channels.filter((name) => name !== "chats:list"));
      if (channel) program.next(channel, chance.below(2) ? "refused" : "lost");
    },
    "sign in": async () => {
      await settled();
      uid = chance.below(2) ? "ada" : "ben";
      await program.signIn(uid);
    },
  };

  return {
    steps: {
      ...Object.fromEntries(
        Object.entries(steps).map(([name, step]) => [
          name,
          async () => {
            await opened;
            const window = pick();
            const isUsable = window.store.getSnapshot().initialized;
            if (uid !== undefined && isUsable) await step(window, uid);
          },
        ]),
      ),
      ...events,
    },
    compare: async () => {
      await opened;
      if (chance.below(3)) return;
      await allSettled();
      for (const window of windows) compare(window);
    },
    end: () => {
      for (const { store } of windows) store.destroy();
    },
  };

  function compare(window: TestWindow): void {
    const { chats, draft, selected, chat, identity, chatLoadFailed } = window.store.getSnapshot();
    expect(identity.user?.uid).toBe(uid);
    if (uid === undefined) {
      expect([chats, draft, selected, chat]).toEqual([[], "", null, null]);
      return;
    }
    const saved = program.draftsOf(window.main, uid).map((entry) => entry.draft);
    const texts = window.textsOf(uid);
    for (const chatId of texts.keys()) {
      if (window.deleted.has(`${uid} ${chatId}`)) texts.delete(chatId);
    }
    const written = [...texts.values()];
    expect(saved.filter(Boolean).toSorted()).toEqual(written.toSorted());
    const rows = program.chats.rows(true).filter(({ title }) => title !== "New chat");
    const byId = (a: { id: string }, b: { id: string }) => a.id.localeCompare(b.id);
    expect(chats.toSorted(byId)).toEqual(rows.toSorted(byId));
    if (selected !== null && !chatLoadFailed)
      expect(chat?.turns).toEqual(program.chats.get(selected).turns);
  }
}
