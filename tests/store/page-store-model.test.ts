import { isChatActive } from "@zundra/protocol/chat-list";
import type { WorkbenchEvent } from "@zundra/protocol/records/events";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { WorkspaceSnapshot } from "../../pages/workspace/store/snapshot.ts";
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

/** One window, and what was written in it. */
class TestWindow {
  readonly main = new MainProcess();
  /** How many messages are being sent; what is written meanwhile may go with them. */
  sending = 0;
  store = createWorkspaceController(undefined);

  async open(): Promise<void> {
    this.store.destroy();
    this.store = createWorkspaceController(this.main.pageApi());
    await this.store.boot();
  }
}

/** Who wrote a text, and for which chat, if it was for one. */
interface Text {
  uid: string;
  window: TestWindow;
  chatId: string | null;
}

const byId = (a: { id: string }, b: { id: string }) => a.id.localeCompare(b.id);
const channels = [
  "drafts:save",
  "chats:update",
  "chats:get",
  "chats:delete",
  "chats:create",
  "chats:send",
  "chats:interrupt",
  "queue:add",
  "queue:remove",
  "chats:action",
] as const;

/** A program with two windows, and every text that must be somewhere: written, sent or waiting. */
class TestProgram {
  readonly windows = [new TestWindow(), new TestWindow()] as const;
  readonly texts = new Map<string, Text>();
  /** Texts that were written over while they were being sent: they are gone, or they are sent. */
  readonly #overwritten = new Set<string>();
  readonly #submitted = new Set<string>();
  /** What is on its way back into a composer. */
  readonly #returning = new Set<string>();
  readonly program: ProgramDouble;
  uid: string | undefined = "ada";
  readonly #chance: Chance;
  readonly #late: (() => void)[] = [];
  /** What may come again. */
  readonly #told: WorkbenchEvent[] = [];
  readonly #opened: Promise<void>;
  #lastText = 0;

  constructor(chance: Chance) {
    this.#chance = chance;
    this.program = new ProgramDouble(this.windows[0].main);
    this.program.openWindow(this.windows[1].main);
    this.#forgetCutTurns();
    this.#noteNews();
    this.#opened = this.#open();
  }

  async settle(): Promise<void> {
    await this.#opened;
    for (const release of this.#late.splice(0)) release();
    await settled();
  }

  /** From now on the text is that window's. Nobody is in two windows at once. */
  #return(message: string, by: Omit<Text, "chatId">, take: () => Promise<unknown>): void {
    const texts = message.split("\n");
    if (texts.some((text) => this.#returning.has(text))) return;
    for (const text of texts) {
      this.#returning.add(text);
      const known = this.texts.get(text);
      if (known) this.texts.set(text, { ...known, ...by });
    }
    void take().finally(() => {
      for (const text of texts) this.#returning.delete(text);
    });
  }

  /** A page that goes away hears of nothing any more. Only drafts that were refused have to be tried again before. */
  async #leave(): Promise<void> {
    await this.#opened;
    if (this.#chance.below(2)) await this.settle();
    else await settled();
  }

  get #chats() {
    return this.program.chats;
  }

  async #open(): Promise<void> {
    for (const window of this.windows) await window.open();
  }

  /** None begins like another: the composer would take it for that one, written on. */
  #newText(): string {
    this.#lastText += 1;
    return `text ${this.#lastText}.`;
  }

  /** A chat that the window lists, or any. */
  #pickChat(window?: TestWindow): string | undefined {
    const listed = window?.store.getSnapshot().chats.map(({ id }) => id);
    return this.#chance.pick(listed ?? [...this.#chats.records.keys()]);
  }

  /** What the user does, in one of the windows that can be used. */
  readonly #doings = {
    write: (window: TestWindow, uid: string) => {
      const { draft, selected: chatId } = window.store.getSnapshot();
      for (const text of draft.split("\n")) {
        this.texts.delete(text);
        if (this.#submitted.has(text)) this.#overwritten.add(text);
      }
      const text = this.#newText();
      this.texts.set(text, { uid, window, chatId });
      if (window.sending > 0) this.#submitted.add(text);
      window.store.composer.setDraft(text);
    },
    send: (window: TestWindow) => {
      const { sending, getSnapshot } = window.store;
      for (const text of getSnapshot().draft.split("\n")) this.#submitted.add(text);
      window.sending += 1;
      void sending.send().finally(() => (window.sending -= 1));
    },
    "send at once": (window: TestWindow, uid: string) => {
      this.#doings.write(window, uid);
      this.#doings.send(window);
    },
    stop: ({ store }: TestWindow) => {
      const { chat } = store.getSnapshot();
      if (chat && isChatActive(chat)) void store.turns.stopCurrent();
    },
    "edit a message": (window: TestWindow, uid: string) => {
      const { store } = window;
      const { chat, selected: chatId } = store.getSnapshot();
      const turn = this.#chance.pick(chat?.turns ?? []);
      if (!turn) return;
      const text = this.#newText();
      // Until it has replaced the other one it stays where it is edited.
      this.#overwritten.add(text);
      const replaced = (isReplaced: boolean) => {
        if (isReplaced) this.#overwritten.delete(text);
        // Somebody may have deleted it with its chat by now.
        const isThere = chatId !== null && this.#chats.records.has(chatId);
        if (isReplaced && isThere) this.texts.set(text, { uid, window, chatId });
      };
      void store.turns.editTurn(turn.id, text).then(replaced);
    },
    "undo a turn": (window: TestWindow, uid: string) => {
      const { store } = window;
      const turn = this.#chance.pick(store.getSnapshot().chat?.turns ?? []);
      const text = turn?.items[0]?.displayText;
      if (!turn || !text) return;
      this.#return(text, { window, uid }, () => store.turns.restoreTurn(turn.id));
    },
    "take back what waits": (window: TestWindow, uid: string) => {
      const { store } = window;
      const message = this.#chance.pick(store.getSnapshot().queueState?.items ?? []);
      if (!message) return;
      this.#return(message.text, { window, uid }, () => store.turns.editQueuedMessage(message));
    },
    "select a chat": (window: TestWindow) => {
      const chatId = this.#pickChat(window);
      if (chatId) void window.store.chats.selectChat(chatId);
    },
    "begin a new chat": ({ store }: TestWindow) => store.chats.newChat(),
    rename: (window: TestWindow) => {
      const chatId = this.#pickChat(window);
      const title = `Title ${this.#chance.below(1000)}`;
      if (chatId) window.store.chatList.renameChat(chatId, title).catch(() => undefined);
    },
    "delete a chat": (window: TestWindow, uid: string) => {
      const chatId = this.#pickChat(window);
      if (!chatId) return;
      // What was said in the chat goes with it, and what this window has written for it.
      const forget = () => {
        if (this.#chats.records.has(chatId)) return;
        for (const [text, by] of this.texts) {
          const isOwn = by.window === window && by.uid === uid && by.chatId === chatId;
          if (isOwn || gone.includes(text)) this.texts.delete(text);
        }
      };
      // A text that was begun before its chat was there is saved for it by now.
      const drafts = this.program.draftsOf(window.main, uid);
      const written = drafts.filter(({ selected }) => selected === chatId);
      const gone = [...this.#saidIn(chatId), ...written.flatMap(({ draft }) => draft.split("\n"))];
      // Nobody can tell which was first.
      const isReturning = gone.filter((text) => this.#returning.has(text));
      window.store.chats.deleteChat(chatId).then(forget, () => undefined);
      for (const text of isReturning) {
        this.texts.delete(text);
        this.#overwritten.add(text);
      }
    },
    reload: async (window: TestWindow) => {
      await this.#leave();
      // No page hears what was told before it was there.
      this.#told.length = 0;
      await window.open();
    },
    "sign out": async () => {
      await this.#leave();
      this.#told.length = 0;
      this.uid = undefined;
      await this.program.signOut();
    },
  };

  readonly #events = {
    "an agent says something": () => {
      const chatId = this.#pickChat();
      if (chatId && this.#chats.get(chatId).status === "running") this.#chats.say(chatId, "a", "b");
    },
    "an agent ends": () => {
      const chatId = this.#pickChat();
      if (chatId && this.#chats.get(chatId).status === "running") this.#chats.end(chatId);
    },
    "old news come again": () => {
      const event = this.#chance.pick(this.#told);
      if (event) this.program.tell(event);
    },
    "answers come late": async () => {
      await this.#opened;
      const channel = this.#chance.pick(channels);
      if (channel) this.#late.push(this.program.hold(channel));
    },
    "a call fails": () => {
      const channel = this.#chance.pick(channels);
      if (channel) this.program.next(channel, this.#chance.below(2) ? "lost" : "refused");
    },
    "sign in": async () => {
      await this.settle();
      this.uid = this.#chance.below(2) ? "ada" : "ben";
      await this.program.signIn(this.uid);
    },
  };

  readonly steps: Record<string, () => unknown> = {
    ...Object.fromEntries(
      Object.entries(this.#doings).map(([name, step]) => [
        name,
        async () => {
          await this.#opened;
          const window = this.#chance.pick(this.windows);
          const isUsable = window?.store.getSnapshot().initialized;
          if (window && isUsable && this.uid !== undefined) await step(window, this.uid);
        },
      ]),
    ),
    ...this.#events,
  };

  /** Turns that another one replaces are gone, with what was said in them. */
  #forgetCutTurns(): void {
    const chats = this.#chats;
    const fork = chats.fork.bind(chats);
    chats.fork = (chatId, options) => {
      const before = this.#saidIn(chatId);
      const answer = fork(chatId, options);
      const after = this.#saidIn(chatId);
      const gone = before.filter((said) => !after.includes(said) && !this.#returning.has(said));
      for (const text of gone) {
        this.texts.delete(text);
        this.#overwritten.add(text);
      }
      return answer;
    };
  }

  #noteNews(): void {
    const { program } = this;
    const tell = program.tell.bind(program);
    program.tell = (event) => {
      // Of a running turn only those hear who show it.
      const isHeard = this.uid !== undefined && event.type !== "turn-changed";
      if (isHeard) this.#told.push(structuredClone(event));
      tell(event);
    };
  }

  #saidIn(chatId: string): string[] {
    const turns = this.#chats.records.get(chatId)?.turns ?? [];
    const waiting = this.#chats.queue.filter((item) => item.chatId === chatId);
    const said = turns.map(({ items }) => items[0]?.displayText ?? "");
    return [...said, ...waiting.map(({ text }) => text)].flatMap((text) => text.split("\n"));
  }

  /** Every text that can be found, as often as it is there. What came back may stand beside another. */
  found(): string[] {
    const drafts = this.windows.flatMap(({ main }) =>
      ["ada", "ben"].flatMap((uid) => this.program.draftsOf(main, uid).map(({ draft }) => draft)),
    );
    const said = [...this.#chats.records.keys()].flatMap((chatId) => this.#saidIn(chatId));
    const all = [...drafts.flatMap((draft) => draft.split("\n")), ...said];
    return all.filter((text) => text !== "" && !this.#overwritten.has(text));
  }

  toBeSeenIn(snapshot: WorkspaceSnapshot): ReturnType<typeof seenIn> {
    const { uid } = this;
    const { selected, chatLoadFailed } = snapshot;
    if (uid === undefined) return { uid, chats: [], selected: null, draft: "", turns: undefined };
    // An edited message that couldn't be sent stays in its page until the user tries again.
    const hasFailed = (id: string) =>
      snapshot.chats.some((chat) => chat.id === id && chat.status === "error");
    const rows = this.#chats
      .rows(true)
      .filter(({ title }) => title !== "New chat")
      .map((row) => (hasFailed(row.id) ? { ...row, status: "error" as const } : row));
    const failed = snapshot.chat?.turns.filter(({ status }) => status === "failed") ?? [];
    const isRead = selected !== null && !chatLoadFailed;
    const turns = isRead ? [...this.#chats.get(selected).turns, ...failed] : undefined;
    return { uid, chats: rows.toSorted(byId), selected, draft: expect.any(String), turns };
  }
}

function seenIn({ identity, chats, selected, draft, chat, chatLoadFailed }: WorkspaceSnapshot) {
  const uid = identity.user?.uid;
  const turns = chatLoadFailed ? undefined : chat?.turns;
  return { uid, chats: chats.toSorted(byId), selected, draft, turns };
}

test("whatever happens to pages, chats and accounts, no text is lost and each page shows what is", () =>
  doRandomSteps({
    steps: 40,
    begin: (chance) => {
      const model = new TestProgram(chance);
      return {
        steps: model.steps,
        compare: async () => {
          if (chance.below(3)) return;
          await model.settle();
          expect(model.found().toSorted()).toEqual([...model.texts.keys()].toSorted());
          for (const { store } of model.windows) {
            const snapshot = store.getSnapshot();
            expect(seenIn(snapshot)).toEqual(model.toBeSeenIn(snapshot));
          }
        },
        end: () => {
          for (const { store } of model.windows) store.destroy();
        },
      };
    },
  }));
