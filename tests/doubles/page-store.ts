import { isBotChatId } from "@zundra/protocol/chat-list";
import { expect, onTestFinished, vi } from "vitest";
import {
  createWorkspaceController,
  type WorkspaceController,
} from "../../pages/workspace/store/workspace-controller.ts";
import { type ChatKeeper, keptByProgram, keptByService, type Place } from "./chat-keepers.ts";
import { MainProcess } from "./main-process.ts";
import { ProgramDouble } from "./program-double.ts";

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

interface Opened extends ChatKeeper {
  main: MainProcess;
  program: ProgramDouble;
  store: WorkspaceController;
  /** Another page of the same computer. */
  reopen: () => Promise<WorkspaceController>;
  /** Time for news to come. */
  pass: () => Promise<unknown>;
}

async function openHere(): Promise<Opened> {
  const opened = await openPageStore();
  const { program } = opened;
  return { ...opened, ...keptByProgram(program), pass: () => program.told() };
}

async function openInTheCloud(): Promise<Opened> {
  // Only who needs the service waits for it to be loaded.
  const [{ startServiceForTests }, { CloudComputer }] = await Promise.all([
    import("./workspace-service/service-for-tests.ts"),
    import("./cloud-computer.ts"),
  ]);
  const { clock, service } = await startServiceForTests();
  const computer = new CloudComputer(service);
  onTestFinished(async () => {
    computer.close();
    vi.unstubAllGlobals();
    await service.close();
  });
  return {
    ...keptByService(service),
    main: computer.main,
    program: computer.program,
    store: await computer.open(),
    reopen: () => computer.open(),
    pass: () => clock.pass(250),
  };
}

/** The store of a page whose chats are kept in this place. Ada is signed in. */
export async function openPageStoreOver(place: Place) {
  const opened = await (place === "the cloud" ? openInTheCloud() : openHere());
  const { store, pass } = opened;
  const soon = (check: () => unknown) =>
    vi.waitFor(async () => {
      await pass();
      await check();
    }, 5000);
  return {
    ...opened,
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
