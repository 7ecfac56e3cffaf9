import { isBotChatId } from "@zundra/protocol/chat-list";
import { expect, onTestFinished, test, vi } from "vitest";
import {
  createWorkspaceController,
  type WorkspaceController,
} from "../../pages/workspace/store/workspace-controller.ts";
import type { AgentHand, Fate, PageAction } from "./agent-hand.ts";
import { MainProcess } from "./main-process.ts";
import { ProgramDouble } from "./program-double.ts";
import { pageActions } from "./workspace-service/page-actions.ts";

/** Where chats may be kept. For the user it makes no difference. */
export const places = ["this computer", "the cloud"] as const;
export type Place = (typeof places)[number];

/** A test for each of them. */
export const overBoth = test.each(places);

/** The store of a page, with a whole program behind it. Ada is signed in. */
export async function openPageStore({ missing = [] as readonly string[] } = {}) {
  vi.stubGlobal("document", { documentElement: { dataset: {} } });
  const main = new MainProcess();
  const program = new ProgramDouble(main);
  const open = async () => {
    const store = createWorkspaceController(main.pageApi({ missing }));
    await store.boot();
    return store;
  };
  return { main, program, store: await open(), reopen: open };
}

/** Who keeps the chats of a page, in the hands of a test. */
interface Keeper {
  main: MainProcess;
  program: ProgramDouble;
  chats: AgentHand;
  /** The texts that wait until a chat is free. */
  waiting: (chatId: string) => string[];
  next: (action: PageAction, ...fates: Fate[]) => void;
  /** Answers to this wait until the returned function is called. */
  hold: (action: PageAction) => () => void;
  /** Another page of the same computer. */
  reopen: () => Promise<WorkspaceController>;
  /** Time for news to come. */
  pass: () => Promise<unknown>;
}

async function keptHere(): Promise<Keeper & { store: WorkspaceController }> {
  const { program, ...opened } = await openPageStore();
  const { chats } = program;
  return {
    ...opened,
    program,
    chats,
    waiting: (id) => chats.queue.filter(({ chatId }) => chatId === id).map(({ text }) => text),
    next: (action, ...fates) => program.next(channelOf(action), ...fates),
    hold: (action) => program.hold(channelOf(action)),
    pass: () => program.told(),
  };
}

const channelOf = (action: PageAction) =>
  action === "queue"
    ? "queue:add"
    : action === "unqueue"
      ? "queue:remove"
      : (`chats:${action}` as const);

async function keptInTheCloud(): Promise<Keeper & { store: WorkspaceController }> {
  // Only who needs the service waits for it to be loaded.
  const [{ startServiceForTests }, { CloudComputer }] = await Promise.all([
    import("./workspace-service/service-for-tests.ts"),
    import("./cloud-computer.ts"),
  ]);
  const { ada, clock, service } = await startServiceForTests();
  const computer = new CloudComputer(service);
  onTestFinished(async () => {
    computer.close();
    vi.unstubAllGlobals();
    await service.close();
  });
  return {
    main: computer.main,
    program: computer.program,
    chats: ada.chats,
    waiting: (chatId) => ada.queues.texts(chatId),
    next: (action, ...fates) => {
      for (const fate of fates) {
        // What the service only misses for a moment would be sent again.
        if (fate === "lost") service.next(action, fate);
        else service.strike({ name: "refuses", at: pageActions[action], value: "422 refused" });
      }
    },
    hold: service.hold,
    store: await computer.open(),
    reopen: () => computer.open(),
    pass: () => clock.pass(250),
  };
}

/** The store of a page whose chats are kept in this place. Ada is signed in. */
export async function openPageStoreOver(place: Place) {
  const keeper = await (place === "the cloud" ? keptInTheCloud() : keptHere());
  const { store, pass } = keeper;
  const soon = (check: () => unknown) =>
    vi.waitFor(async () => {
      await pass();
      await check();
    }, 5000);
  return {
    ...keeper,
    /** The chats that the page lists. Assistants have theirs in a list of their own. */
    rows: () => store.getSnapshot().chats.filter(({ id }) => !isBotChatId(id)),
    /** Waits until something is so. */
    soon,
    /** Waits until the page lists these chats. */
    listed: (...ids: string[]) =>
      soon(async () => {
        await store.chatList.refreshList();
        const known = store.getSnapshot().chats.map(({ id }) => id);
        expect(known).toEqual(expect.arrayContaining(ids));
      }),
  };
}
