import { vi } from "vitest";
import { createWorkspaceController } from "../../pages/workspace/store/workspace-controller.ts";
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
